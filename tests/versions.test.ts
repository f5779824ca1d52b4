import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, startTestCloud } from '../cloud/test-cloud.ts';
import { installedWordPress } from '../stand-ins/website-server/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { startOtherVersion } from './support/other-version.ts';
import { pageAddresses } from './support/page-addresses.ts';
import { connectAiTool, type startSignedIn, startSignedInApp } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const files = installedWordPress(resolve());
const localApp = join(mkdtempSync(join(tmpdir(), 'local-')), 'Local.app');

describe.skipIf(!files || !hasSshServer)('an app and a service of different versions', () => {
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let between: Awaited<ReturnType<typeof startOtherVersion>>;
  let example: Awaited<ReturnType<typeof serveExampleWebsites>>;
  beforeAll(async () => {
    execFileSync(process.execPath, ['scripts/local-app.mjs', localApp]);
    const cloud = await startTestCloud({ webFolder: resolve('dist/renderer') });
    await seedExample(cloud.database, cloud.signIn, PASSWORD);
    between = await startOtherVersion(cloud.origin);
    const app = await startSignedInApp(between.origin, {
      ...startedOnce,
      TRELLANE_AI_TOOLS: placeAiTools().folder,
      TRELLANE_LOCAL_APP: localApp,
      TRELLANE_SANDBOX_LAUNCHER: resolve('stand-ins/sandbox/launcher.pl'),
    });
    started = {
      cloud,
      app,
      async stop() {
        await app.stop();
        between.close();
        await cloud.close();
      },
    };
    example = await serveExampleWebsites(cloud);
    if (!files || !(await example.startRealWebsite(files))) throw new Error('No real website.');
    await connectAiTool(app.page, 'Claude');
  });
  afterAll(async () => {
    await started?.stop();
    await example?.close();
  });

  const { say, savedReply } = talkIn(() => started);
  const patience = { timeout: 240_000 };
  const button = (name: string | RegExp) =>
    started.app.page.getByRole('button', { name, exact: true }).first();
  const action = (title: string) =>
    started.cloud.database
      .selectFrom('tasks')
      .innerJoin('task_attempts', 'task_id', 'tasks.id')
      .select(['status', 'error', 'backup'])
      .where('title', '=', title)
      .where('task_attempts.phase', '=', 'execute')
      .executeTakeFirst();
  const approve = (title: string) =>
    started.app.page
      .locator('li')
      .filter({ hasText: title })
      .getByText('Approve', { exact: true })
      .first()
      .click();

  test('talk about a website', async () => {
    const question =
      "#command ssh -F .trellane/ssh-config trellane-site -- 'wp option get blogname'";
    await say(question);
    expect((await savedReply(question)).content).toContain('Harbor Bakery');
  });

  test('carry out an Action with its backup, past one that only a newer app can read', async () => {
    const { page } = started.app;
    const title = 'Update the plugin Simple Forms';
    const { database } = started.cloud;
    const { workspace_id, site_id } = await database
      .selectFrom('tasks')
      .select(['workspace_id', 'site_id'])
      .where('title', '=', title)
      .executeTakeFirstOrThrow();
    const strange = 'Paint the shop';
    const order = { workspace_id, site_id, title: strange, status: 'needs_approval' } as const;
    const source = JSON.stringify({ kind: 'of-a-newer-version' });
    const selection = JSON.stringify({ provider: 'claude-code', model: 'sonnet' });
    await database
      .insertInto('tasks')
      .values({ ...order, origin: 'human', source, selection })
      .execute();
    await button('Actions').click();
    await approve(strange);
    await button(strange).click();
    await page
      .getByText('Needs a newer Trellane: update the app on your computer.')
      .waitFor(patience);

    await button('Actions').click();
    await approve(title);
    await expect.poll(() => action(title), patience).toMatchObject({ status: 'ready_for_review' });
    const { backup } = (await action(title)) ?? {};
    expect(existsSync(backup?.folder ?? '')).toBe(true);
  }, 600_000);

  test('run a schedule', async () => {
    const { page } = started.app;
    const { title } = await started.cloud.database
      .selectFrom('tasks')
      .select('title')
      .where('title', 'like', '%opening hours%')
      .executeTakeFirstOrThrow();
    await button('Schedules').click();
    await button('Schedule task').click();
    await page.getByLabel('Project', { exact: true }).click();
    await page.getByRole('option', { name: 'Harbor Bakery' }).click();
    await page.getByLabel('Task', { exact: true }).click();
    await page.getByRole('option', { name: title }).click();
    await button('Save schedule').click();
    await page.getByText(/^Schedule saved\. Next run: /).waitFor();
    await button('Run now').click();
    await expect.poll(() => action(title), patience).toMatchObject({ status: 'waiting_for_user' });
  }, 600_000);

  test('show every page', async () => {
    const { page } = started.app;
    const faults: string[] = [];
    page.on('console', (line) => {
      if (line.type() === 'error' && /Error:/.test(line.text())) faults.push(line.text());
    });
    for (const address of await pageAddresses(started.cloud.database)) {
      await page.evaluate((next) => {
        location.hash = next;
      }, address);
      await page.waitForTimeout(300);
      await page
        .locator('.kit-loading')
        .first()
        .waitFor({ state: 'detached', ...patience });
      expect({ address, faults }).toEqual({ address, faults: [] });
    }
  }, 600_000);
});
