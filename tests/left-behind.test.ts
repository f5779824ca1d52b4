/*
 * Runs commands on an example website over SSH and checks what becomes of them when the app is
 * killed or the website is disabled while they run. The website's folder is on this computer, so
 * the tests read its files directly, and by writing a file named “go” they decide when a waiting
 * command may finish. The second test needs what the first leaves behind: a file “title” and no
 * “go”.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../cloud/actions/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startApp } from './support/app.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

describe.skipIf(!hasSshServer)('what a killed app has left running on a website', () => {
  const environment = { TRELLANE_AI_TOOLS: placeAiTools().folder };
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let server: Awaited<ReturnType<typeof serveExampleWebsites>>;
  let [org, bakery, folder] = ['', '', ''];

  beforeAll(async () => {
    started = await startSignedIn(environment);
    server = await serveExampleWebsites(started.cloud);
    const site = await started.cloud.database
      .selectFrom('websites')
      .select(['id', 'workspace_id', 'verification'])
      .where('name', '=', 'Harbor Bakery')
      .executeTakeFirstOrThrow();
    [org, bakery, folder] = [site.workspace_id, site.id, site.verification.sitePath ?? ''];
    await connectAiTool(started.app.page, 'Claude');
  });
  afterAll(async () => {
    // The first test puts the restarted app in place of the killed one, so this stops the one that
    // runs now.
    await started?.app.stop();
    await started?.cloud.close();
    server?.close();
  });
  // It takes a function, since nothing is started yet when this line runs.
  const { say } = talkIn(() => started);
  const file = (name: string) => join(folder, name);

  /** Approves a new Action on its page, which runs the command. */
  async function approve(title: string, command: string) {
    // The Action is written to the database as already waiting for approval, so no AI has to
    // propose it; its command stands in the details as a code block.
    await started.cloud.database
      .insertInto('tasks')
      .values({
        workspace_id: org,
        site_id: bakery,
        title,
        details: `\`\`\`\n${command}\n\`\`\``,
        status: 'needs_approval',
        origin: 'human',
        source: JSON.stringify(CONVERSATION_SOURCE),
        selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
      })
      .execute();
    const { page } = started.app;
    await page.getByRole('button', { name: 'Actions', exact: true }).first().click();
    await page.getByRole('button', { name: title }).click();
    await page.getByRole('button', { name: 'Approve', exact: true }).click();
  }

  test('comes to its end before an Action begins there, whose page says for what it waits', async () => {
    const { cloud } = started;
    // Writes One, looks for “go” five times a second, then writes Two. An Action that didn't wait
    // would show as Three too early, and Two would then overwrite it.
    const command = 'echo One > title; until test -e go; do sleep 0.2; done; echo Two > title';
    await say(`#command ssh -F .trellane/ssh-config trellane-site -- '${command}'`);
    await expect.poll(() => existsSync(file('title'))).toBe(true);
    // SIGKILL can't be caught, so the app has no chance to end the command itself.
    started.app.process.kill('SIGKILL');
    // With the same profile, the new app takes up what the killed one has stored.
    const { profile } = started.app;
    started.app = await startApp({ apiOrigin: cloud.origin, profile, environment });
    const { page } = started.app;

    await approve('Name the website', 'echo Three > title');
    await page.getByText('Waits for a command that still runs on the website.').waitFor();
    // The app has asked for work meanwhile.
    await page.waitForTimeout(20_000);
    // Still One: the old command has not gone on, and the Action has not begun.
    expect(readFileSync(file('title'), 'utf8')).toBe('One\n');
    writeFileSync(file('go'), '');
    const title = () => readFileSync(file('title'), 'utf8');
    // Two may stand there for a moment, which the poll passes over.
    await expect.poll(title).toBe('Three\n');
    await page.getByText('Review on production').first().waitFor();
    // Read again after the Action is done, to show that the old command didn't write last.
    expect(title()).toBe('Three\n');
    // Otherwise the next test's command would find its gate open and not wait.
    rmSync(file('go'));
  });

  test('leaves nothing half done when the website is disabled meanwhile', async () => {
    const { page } = started.app;
    const shown = (name: string | RegExp) => page.getByRole('button', { name }).first();
    // Between the two moves the website lacks its title, which is the half-done state that must
    // not last.
    const command = 'mv title half; until test -e go; do sleep 0.2; done; mv half title';
    await approve('Rename it', command);
    await expect.poll(() => existsSync(file('half')), { timeout: 90_000 }).toBe(true);
    await shown(/^Settings for Harbor Bakery|Website settings/).click();
    await page.getByRole('tab', { name: 'Connections' }).click();
    await shown('Disable website').click();
    const question = page.getByRole('alertdialog');
    await question.getByText('The Action “Rename it” on Harbor Bakery (Robin Vale)').waitFor();
    // Sought inside the dialog, because the button that opened it has the same name.
    await question.getByRole('button', { name: 'Disable website' }).click();
    await question.waitFor({ state: 'detached' });
    const action = () =>
      started.cloud.database
        .selectFrom('tasks')
        .select(['error', 'live'])
        .where('title', '=', 'Rename it')
        .executeTakeFirst();
    await expect.poll(action).toMatchObject({
      error: expect.stringContaining('access to this website ended'),
      live: { state: 'part' },
    });
    await page.waitForTimeout(6000);
    // Access has ended by now, yet the command must still be there to see “go” and move the file
    // back.
    writeFileSync(file('go'), '');
    await expect.poll(() => existsSync(file('title'))).toBe(true);
    expect(existsSync(file('half'))).toBe(false);
  });
});
