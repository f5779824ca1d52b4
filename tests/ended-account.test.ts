import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../cloud/actions/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';

const { folder } = placeAiTools();
const program = join(folder, 'claude');
const updated = `${program}-updated`;

test('an update of an AI tool ends nothing, and whoever is signed out reads that while Actions wait', async () => {
  const { app, cloud, stop } = await startSignedIn({ TRELLANE_AI_TOOLS: folder });
  onTestFinished(stop);
  const { page } = app;
  await connectAiTool(page, 'Claude');
  // During an update nobody can write, and what opens the field again is no click.
  renameSync(program, updated);
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  const closed = page.getByRole('contentinfo').getByText('Connect your AI');
  await closed.waitFor();
  renameSync(updated, program);
  await closed.waitFor({ state: 'detached' });

  renameSync(program, updated);
  const { id, workspace_id } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const { user_id } = await cloud.database
    .selectFrom('runner_devices')
    .select('user_id')
    .executeTakeFirstOrThrow();
  const { id: task } = await cloud.database
    .insertInto('tasks')
    .values({
      workspace_id,
      site_id: id,
      user_id,
      title: 'Some work',
      details: '#say Done',
      status: 'queued',
      waiting: true,
      queued_at: new Date(),
      origin: 'human',
      source: JSON.stringify(CONVERSATION_SOURCE),
      selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const said = () =>
    cloud.database
      .selectFrom('messages')
      .innerJoin('chats', 'chats.id', 'chat_id')
      .select('content')
      .where('task_id', '=', task)
      .execute();
  const waiting = { content: 'Waiting until Claude answers on this computer.' };
  await expect.poll(said, { timeout: 90_000 }).toContainEqual(waiting);
  // As another program on this computer signs them out.
  rmSync(join(folder, 'claude-signed-in'));
  renameSync(updated, program);
  const notice = page.getByRole('status').filter({ hasText: 'Claude Code is signed out' });
  await notice.waitFor({ timeout: 90_000 });
  const state = () =>
    cloud.database
      .selectFrom('tasks')
      .select(['status', 'error'])
      .where('id', '=', task)
      .executeTakeFirst();
  expect(await state()).toEqual({ status: 'queued', error: null });

  await notice.getByRole('button', { name: 'Settings' }).click();
  const group = page.getByRole('group', { name: 'Claude' });
  await group.getByRole('button', { name: 'Connect' }).click();
  await notice.waitFor({ state: 'hidden', timeout: 90_000 });
  await expect.poll(async () => (await state())?.status, { timeout: 90_000 }).not.toBe('queued');
});
