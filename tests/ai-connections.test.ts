import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { startSignedIn } from './support/signed-in-app.ts';

const { folder, running } = placeAiTools();
let started: Awaited<ReturnType<typeof startSignedIn>>;

beforeAll(async () => {
  started = await startSignedIn({ TRELLANE_AI_TOOLS: folder });
});
afterAll(() => started?.stop());

test('one press connects Claude, and it can be signed out again', async () => {
  const { page } = started.app;
  page.setDefaultTimeout(15_000);
  await page.getByRole('button', { name: 'Choose workspace' }).click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  const claude = page.getByRole('group', { name: 'Claude' });
  await claude.getByText('Sign in with Claude Code to continue').waitFor();
  await claude.getByRole('button', { name: 'Connect' }).click();
  await claude.getByText('claude@stand-in.example').waitFor();

  await claude.getByRole('button', { name: 'Sign out' }).click();
  await claude.getByRole('button', { name: 'Sign out' }).last().click();
  await claude.getByText('Sign in with Claude Code to continue').waitFor();
  await expect.poll(running).toEqual([]);
});
