import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../../cloud/actions/index.ts';
import type { Row } from '../../cloud/database/index.ts';
import { EXAMPLE_ACCOUNT, placeHandedOverWebsite } from '../../cloud/seed/index.ts';
import { type Caller, PASSWORD, signInCookie } from '../../cloud/test-cloud.ts';
import { actionRequests } from '../../shared/cloud/index.ts';
import { placeAiTools } from '../support/ai-tools.ts';
import { type RunningApp, startApp } from '../support/app.ts';
import { connectAiTool, startSignedIn, startSignedInApp } from '../support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from '../support/website-server.ts';
import { Drawing } from './drawing.ts';
import { MARKS } from './places.ts';
import { markOf } from './steps/computers.ts';

/**
 * Here real apps do the work, on two computers of one person, who belongs to two workspaces. One WordPress has a place in
 * both, and the second is on no screen. They take their time, so these stories are short.
 */
describe.skipIf(!hasSshServer)('in a day with two real apps', () => {
  const environment = { TRELLANE_AI_TOOLS: placeAiTools().folder };
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let server: Awaited<ReturnType<typeof serveExampleWebsites>>;
  let robin: Caller;
  let apps: RunningApp[] = [];
  let sites: Pick<Row<'websites'>, 'id' | 'name' | 'workspace_id' | 'verification'>[] = [];

  beforeAll(async () => {
    // People press buttons while a computer is only being given its work.
    const fault = (_: string, path: string) =>
      path.endsWith('/workflow/claim')
        ? { kind: 'late-answer' as const, milliseconds: 1000 }
        : undefined;
    started = await startSignedIn(environment, { fault });
    const { cloud, app } = started;
    const { database } = cloud;
    await placeHandedOverWebsite(cloud, PASSWORD);
    // Its owner works there without an account at GitHub.
    await database.deleteFrom('prepared_workspaces').execute();
    apps = [app, await startSignedInApp(cloud.origin, environment)];
    server = await serveExampleWebsites(cloud);
    for (const { page } of apps) await connectAiTool(page, 'Claude');
    robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
    sites = await database
      .selectFrom('websites')
      .select(['id', 'name', 'workspace_id', 'verification'])
      .where('name', 'in', ['Harbor Bakery', 'Harbor Bakery shop'])
      .orderBy('name')
      .execute();
    const { id: user_id } = await database
      .selectFrom('users')
      .select('id')
      .where('email', '=', EXAMPLE_ACCOUNT)
      .executeTakeFirstOrThrow();
    const elsewhere = { workspace_id: sites[1]?.workspace_id ?? '', user_id };
    await database
      .insertInto('members')
      .values({ ...elsewhere, role: 'admin' })
      .execute();
    // The apps learn of it.
    for (const { page } of apps) await page.reload();
    await database.deleteFrom('tasks').execute();
  });
  afterAll(async () => {
    for (const app of apps) await app.stop();
    await started?.cloud.close();
    server?.close();
  });

  const all = () =>
    started.cloud.database
      .selectFrom('tasks')
      .select(['id', 'title', 'status', 'error', 'revision', 'workspace_id'])
      .orderBy('title')
      .execute();
  const decide = (
    action: 'approve' | 'retry',
    { id, revision, workspace_id: org }: { id: string; revision: number; workspace_id: string },
  ) => robin.send(actionRequests.decide, { org, task: id, body: { action, revision } });

  /** Whoever meets somebody else's work leaves a word of it. */
  const workOf = (title: string) =>
    `mkdir busy || echo 'Two at once' >> ${MARKS}; sleep 1; ${markOf(title)}; rmdir busy`;

  const steps = [
    {
      name: 'an Action is approved',
      async does(title: string, drawing: Drawing) {
        const { id: site_id, workspace_id } = drawing.of('site').one(sites) ?? {};
        const task = await started.cloud.database
          .insertInto('tasks')
          .values({
            workspace_id: workspace_id ?? '',
            site_id: site_id ?? '',
            title,
            details: `\`\`\`\n${workOf(title)}\n\`\`\``,
            status: 'needs_approval',
            origin: 'human',
            source: JSON.stringify(CONVERSATION_SOURCE),
            selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
          })
          .returning(['id', 'revision', 'workspace_id'])
          .executeTakeFirstOrThrow();
        await decide('approve', task);
      },
    },
    {
      name: 'an Action is stopped as soon as a computer has it',
      async does(title: string, drawing: Drawing) {
        await steps[0]?.does(title, drawing);
        const { database } = started.cloud;
        const taken = () =>
          database
            .selectFrom('task_attempts')
            .innerJoin('tasks', 'tasks.id', 'task_id')
            .select(['tasks.id', 'tasks.workspace_id'])
            .where('tasks.title', '=', title)
            .where('ended_at', 'is', null)
            .executeTakeFirst();
        await expect.poll(taken, { timeout: 120_000, interval: 100 }).toBeTruthy();
        const { id = '' } = (await taken()) ?? {};
        const stops = apps.map(({ page }) =>
          page.evaluate((task) => window.trellane?.stopTask(task), id),
        );
        expect(await Promise.all(stops), `${title} is stopped where it runs`).toContain(true);
        const [task] = (await all()).filter((one) => one.id === id);
        expect(task).toMatchObject({ status: 'backlog', error: null });
        // It was wanted after all.
        if (task) await decide('approve', task);
      },
    },
    ...[0, 1].map((at) => ({
      name: `computer ${at + 1} dies and comes back`,
      async does() {
        const { profile } = apps[at] as RunningApp;
        await apps[at]?.kill();
        apps[at] = await startApp({ apiOrigin: started.cloud.origin, profile, environment });
      },
    })),
  ];

  test.each([4, 13])(
    'all that was approved is live, once (%i)',
    async (seed) => {
      const marks = join(sites[0]?.verification.sitePath ?? '', MARKS);
      rmSync(marks, { force: true });
      const titles: string[] = [];
      for (const moment of [1, 2, 3, 4, 5]) {
        const drawing = new Drawing(seed, moment);
        const step = moment < 3 ? steps[moment - 1] : drawing.one(steps);
        const title = `Action ${seed}.${moment}`;
        if (step === steps[0] || step === steps[1]) titles.push(title);
        await step?.does(title, drawing);
        // Some die in the middle of it.
        await pause(drawing.lot('pause') * 15_000);
      }
      const left = async () => {
        const open = (await all()).filter(({ status }) => status !== 'ready_for_review');
        // What a dead computer has left is begun anew by the person.
        for (const task of open) if (task.error) await decide('retry', task);
        return open.map(({ title, status, error }) => `${title}: ${error ?? status}`);
      };
      await expect.poll(left, { timeout: 300_000, interval: 2000 }).toEqual([]);
      expect(readFileSync(marks, 'utf8').trim().split('\n').sort()).toEqual(titles);
    },
    400_000,
  );
});
