/*
 * Starts the app again and again on one profile and compares the first word of a reply with and
 * without 1,500 records of earlier work. The records wait in a folder of their own, which takes
 * the place of `ai-processes` for one start and then goes back. Folders are moved only while no
 * app runs, so each start reads the one meant for it.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { hashOf } from '../../shared/hash.ts';
import { placeAiTools } from '../../tests/support/ai-tools.ts';
import { startApp } from '../../tests/support/app.ts';
import { startSignedIn } from '../../tests/support/signed-in-app.ts';
import { ratioOf } from '../measuring.ts';
import { newChats, replies, THINK } from './replies.ts';

const RECORDS = 1500;
const STARTS = 5;
const selection = { provider: 'claude-code', model: 'sonnet' } as const;

/** What the app remembers of work that it began for people is read at the first reply after a start. */
export async function measure() {
  const { folder } = placeAiTools();
  const environment = { TRELLANE_AI_TOOLS: folder };
  const { app, cloud } = await startSignedIn(environment);
  const { profile, page } = app;
  const { id: site, workspace_id: org } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  await page.evaluate((id) => window.trellane?.connectProvider(id), selection.provider);
  // Two chats for each round: start 2 takes chat 5 among many records and chat 4 without them.
  const chats = await page.evaluate(newChats, { org, site, count: 2 * STARTS });
  // The first reply of all makes what every later one finds.
  const one = { org, message: THINK, selection };
  await page.evaluate(replies, { ...one, chats: [chats[0] ?? ''] });
  await app.stop();

  const many = join(profile, 'many');
  // The records name this computer, whose id is read from the profile, so the app has to have
  // written it by now.
  writeRecords(many, join(profile, 'provider-workspace'));
  const processes = join(profile, 'ai-processes');
  // What a running app has read stays in its memory, so each time needs a new start. The website
  // on the page shows that the window is ready before the message goes out.
  const firstWord = async (chat: string) => {
    const again = await startApp({ apiOrigin: cloud.origin, profile, environment });
    await again.page.getByText('Harbor Bakery').first().waitFor();
    const { firstWord } = await again.page.evaluate(replies, { ...one, chats: [chat] });
    await again.stop();
    return firstWord;
  };
  // The usual folder steps aside first, as its name has to be free for the other, and comes back
  // last. Both lie in the profile, so moving them is a mere renaming, outside the measured time.
  const firstWordAmongMany = async (chat: string) => {
    const none = join(profile, 'none');
    renameSync(processes, none);
    renameSync(many, processes);
    const time = await firstWord(chat);
    renameSync(processes, many);
    renameSync(none, processes);
    return time;
  };
  const ratio = await ratioOf(
    (start) => firstWordAmongMany(chats[2 * start + 1] ?? ''),
    (start) => firstWord(chats[2 * start] ?? ''),
    STARTS,
  );
  await cloud.close();
  return [
    {
      name: `the first word after a start with ${RECORDS} records of earlier work, to one with none`,
      ratio,
      limit: 1.1,
    },
  ];
}

/**
 * Expects that the folder is not there yet. The files are made for their owner alone.
 */
function writeRecords(folder: string, workspace: string) {
  mkdirSync(folder, { mode: 0o700 });
  const { id: deviceId } = JSON.parse(readFileSync(join(workspace, 'study-device.json'), 'utf8'));
  for (let record = 0; record < RECORDS; record++) {
    // The hash of the number is both the key inside the record and the name of its file, so no two
    // records collide.
    const key = hashOf(String(record));
    // Made once per record, so its five turns share a run and differ in their message. All are
    // settled and complete: work that is over, not work to take up again.
    const turn = { kind: 'launch', runId: randomUUID(), state: 'settled', outcome: 'complete' };
    const content = {
      schema: 1,
      key,
      process: 'website-study',
      skill: 'brightfen-study',
      operationId: randomUUID(),
      actorId: 'somebody',
      orgId: randomUUID(),
      siteId: randomUUID(),
      deviceId,
      title: 'Study',
      requestedAt: new Date().toISOString(),
      chatId: randomUUID(),
      turns: Array.from({ length: 5 }, () => ({ messageId: randomUUID(), ...turn })),
    };
    writeFileSync(join(folder, `${key}.json`), JSON.stringify(content), { mode: 0o600 });
  }
}
