/*
 * Compares how long a word of the AI takes to the window while a website is copied with how long
 * it takes at rest. `measure` starts the signed-in app, adds 20,000 files to the example website
 * and opens one chat; `delay` sends a message there and takes its value from `replies`, which runs
 * in the page. The quiet values must come before the copy starts, and the busy ones are gathered
 * until the job is no longer `running`.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { SiteCopyRequest } from '../../shared/bridge/index.ts';
import type { AiSelection } from '../../shared/runs/index.ts';
import { placeAiTools } from '../../tests/support/ai-tools.ts';
import { startSignedIn } from '../../tests/support/signed-in-app.ts';
import { serveExampleWebsites } from '../../tests/support/website-server.ts';
import { median } from '../measuring.ts';
import { newChats, replies } from './replies.ts';

const FILES = 20_000;
const TELL_TIME = '#time 4';
const selection: AiSelection = { provider: 'claude-code', model: 'sonnet' };

/** A website is copied before every Action, while the person goes on talking to their AI. */
export async function measure() {
  const { folder } = placeAiTools();
  const localApp = join(folder, 'Local.app');
  execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);
  const { app, cloud, stop } = await startSignedIn({
    TRELLANE_AI_TOOLS: folder,
    TRELLANE_LOCAL_APP: localApp,
    TRELLANE_SANDBOX_LAUNCHER: resolve('stand-ins/sandbox/launcher.pl'),
  });
  const example = await serveExampleWebsites(cloud);
  const website = join(example.home, 'harborbakery.example/public_html');
  for (let file = 0; file < FILES; file++) {
    const part = join(website, `part-${file % 200}`);
    // The first 200 files each make their folder, and later ones find it: file 200 goes into
    // `part-0`, which file 0 has made.
    if (file < 200) mkdirSync(part);
    writeFileSync(join(part, `${file}.php`), `<?php // ${file}\n`.repeat(60));
  }
  const { id: siteId, workspace_id: orgId } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  await app.page.evaluate((id) => window.trellane?.connectProvider(id), selection.provider);
  const chats = await app.page.evaluate(newChats, { org: orgId, site: siteId, count: 1 });
  const delay = async () => {
    const asked = { org: orgId, chats, message: TELL_TIME, selection };
    return (await app.page.evaluate(replies, asked)).delay;
  };
  const copy = (action: SiteCopyRequest['action']) =>
    app.page.evaluate((request) => window.trellane?.siteCopy(request), { orgId, siteId, action });

  // This value is dropped, so that starting the conversation does not weigh on the quiet ones.
  await delay();
  const quiet = [await delay(), await delay(), await delay()];
  const busy: number[] = [];
  let job = (await copy('start'))?.job;
  // The job is asked about once per reply, so `job.phase` below is the phase from before that
  // reply. If no job came back, the loop is skipped and the check of its state throws.
  while (job?.state === 'running') {
    const time = await delay();
    // While the cloud service reads the website, this computer only waits.
    if (job.phase !== 'checking-access') busy.push(time);
    job = (await copy('status'))?.job;
  }
  await stop();
  await example.close();
  // Thrown after the app and the example have stopped, so a failed copy leaves neither of them
  // running.
  if (job?.state !== 'complete') throw new Error(`The copy has ended as ${job?.state}.`);
  return [
    {
      name: `the way of a word to the window while a website of ${FILES} files is copied, to one at rest`,
      ratio: median(busy) / median(quiet),
      limit: 2,
    },
  ];
}
