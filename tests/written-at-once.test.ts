/*
 * Runs three tests against one signed-in app with the Claude tool connected, checking what happens
 * when an agent and a colleague write the same context documents. Each test sends scripted
 * messages through `say`, lets `colleagueSaves` act at a chosen moment, then checks the page, the
 * reply or the database. The app and its documents are shared, so the last two tests both work on
 * design.md, in the order written.
 */
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { colleagueSaves } from './support/colleague.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';

let started: Awaited<ReturnType<typeof startSignedIn>>;
/**
 * Passed as a function because `started` is still undefined here; `beforeAll` assigns it later.
 */
const { conversation, say, savedReply } = talkIn(() => started);

beforeAll(async () => {
  started = await startSignedIn({ ...startedOnce, TRELLANE_AI_TOOLS: placeAiTools().folder });
  await connectAiTool(started.app.page, 'Claude');
});
afterAll(() => started?.stop());

/**
 * Finds only a row containing "colleague", so the result is undefined until a colleague's text for
 * that path is stored.
 */
const saved = async (path: string) =>
  (
    await started.cloud.database
      .selectFrom('documents')
      .select('content')
      .where('path', '=', path)
      .where('content', 'like', '%colleague%')
      .executeTakeFirst()
  )?.content;

test('an agent’s own notes on its website leave its conversation as it is, a colleague’s begin it anew', async () => {
  const remembered = async (words: string) => {
    await say(words);
    return (await savedReply(words)).content.includes('Before that you wrote');
  };
  const own = '#edit .trellane/context/trellane.md The bakery closes on Mondays.';
  await say(own);
  await savedReply(own);
  // The agent's note must be stored, exactly once, before the next message, so that the `true`
  // below is measured with the note already in place.
  await expect
    .poll(() =>
      started.cloud.database
        .selectFrom('documents')
        .select('id')
        .where('content', 'like', '%closes on Mondays%')
        .execute(),
    )
    .toHaveLength(1);
  expect(await remembered('Is that right?')).toBe(true);
  await colleagueSaves(started, 'trellane.md', (text) => `${text}\nIt opens on Sundays.\n`);
  expect(await remembered('And now?')).toBe(false);
  // The restarted conversation has "And now?" behind it, so an earlier message is mentioned again.
  expect(await remembered('Anything else?')).toBe(true);
});

test('what an agent and a colleague write in one document at once is all there', async () => {
  const message = '#edit .trellane/context/design.md The agent likes blue.\n#think 4\n#say Done.';
  await say(message);
  await conversation().getByText('Added a line to .trellane/context/design.md').waitFor();
  // Saved after the agent's line is reported but before the reply is awaited, so the two writes
  // overlap.
  await colleagueSaves(started, 'design.md', (content) => `${content}\nThe colleague likes red.\n`);
  await savedReply(message);
  // Since `saved` requires the colleague's word, finding the agent's line here proves both are in
  // one document.
  await expect.poll(() => saved('design.md')).toContain('The agent likes blue.');
  expect(await conversation().getByText('Kept on this computer only').count()).toBe(0);
});

test('where both changed the same line, the agent’s is named in the conversation and beside the files', async () => {
  const { page } = started.app;
  const written = join(mkdtempSync(join(tmpdir(), 'agent-')), 'written');
  // `>` replaces the whole file instead of adding a line, which makes the conflict. The marker is
  // touched second, so its existence means design.md was already written.
  const message = `#command printf 'The agent likes green.' > .trellane/context/design.md; touch ${written}\n#think 4\n#say Done.`;
  await say(message);
  await expect.poll(() => existsSync(written)).toBe(true);
  await colleagueSaves(started, 'design.md', 'The colleague likes yellow.');
  await savedReply(message);
  await conversation().getByText('Kept on this computer only').waitFor();
  const beside = page.getByRole('region', { name: 'Kept on this computer only' });
  await expect.poll(() => beside.count()).toBe(2);
  await beside.getByRole('button', { name: 'design.md' }).last().click();
  await page.getByRole('dialog').getByText('The agent likes green.').waitFor();
  await page.keyboard.press('Escape');
  expect(await saved('design.md')).toBe('The colleague likes yellow.');

  // Dismissing the notice in one place must remove both.
  await beside.getByRole('button', { name: 'Don’t show this any more' }).first().click();
  await expect.poll(() => beside.count()).toBe(0);
});
