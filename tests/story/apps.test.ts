import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CONVERSATION_SOURCE } from '../../cloud/actions/index.ts';
import { EXAMPLE_ACCOUNT } from '../../cloud/seed/index.ts';
import { type Caller, signInCookie } from '../../cloud/test-cloud.ts';
import { actionRequests } from '../../shared/cloud/index.ts';
import { placeAiTools } from '../support/ai-tools.ts';
import { type RunningApp, startApp } from '../support/app.ts';
import { connectAiTool, startSignedIn, startSignedInApp } from '../support/signed-in-app.ts';
import { hasSshServer, serveExampleWebsites } from '../support/website-server.ts';
import { Drawing } from './drawing.ts';
import { MARKS } from './places.ts';
import { markOf } from './steps/computers.ts';

/** Here real apps do the work, on two computers of one person. They take their time, so these stories are short. */
describe.skipIf(!hasSshServer)('in a day with two real apps', () => {
  const environment = { TRELLANE_AI_TOOLS: placeAiTools().folder };
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  let server: Awaited<ReturnType<typeof serveExampleWebsites>>;
  let robin: Caller;
  let apps: RunningApp[] = [];
  let [org, bakery, folder] = ['', '', ''];

  beforeAll(async () => {
    started = await startSignedIn(environment);
    const { cloud, app } = started;
    apps = [app, await startSignedInApp(cloud.origin, environment)];
    server = await serveExampleWebsites(cloud);
    for (const { page } of apps) await connectAiTool(page, 'Claude');
    robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
    const site = await cloud.database
      .selectFrom('websites')
      .select(['id', 'workspace_id', 'verification'])
      .where('name', '=', 'Harbor Bakery')
      .executeTakeFirstOrThrow();
    [org, bakery, folder] = [site.workspace_id, site.id, site.verification.sitePath ?? ''];
    await cloud.database.deleteFrom('tasks').execute();
  });
  afterAll(async () => {
    for (const app of apps) await app.stop();
    await started?.cloud.close();
    server?.close();
  });

  const all = () =>
    started.cloud.database
      .selectFrom('tasks')
      .select(['id', 'title', 'status', 'error', 'revision'])
      .orderBy('title')
      .execute();
  const decide = (
    action: 'approve' | 'retry',
    { id, revision }: { id: string; revision: number },
  ) => robin.send(actionRequests.decide, { org, task: id, body: { action, revision } });

  /** Whoever meets somebody else's work leaves a word of it. */
  const workOf = (title: string) =>
    `mkdir busy || echo 'Two at once' >> ${MARKS}; sleep 1; ${markOf(title)}; rmdir busy`;

  const steps = [
    {
      name: 'an Action is approved',
      async does(title: string) {
        const task = await started.cloud.database
          .insertInto('tasks')
          .values({
            workspace_id: org,
            site_id: bakery,
            title,
            details: `\`\`\`\n${workOf(title)}\n\`\`\``,
            status: 'needs_approval',
            origin: 'human',
            source: JSON.stringify(CONVERSATION_SOURCE),
            selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
          })
          .returning(['id', 'revision'])
          .executeTakeFirstOrThrow();
        await decide('approve', task);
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
      const marks = join(folder, MARKS);
      rmSync(marks, { force: true });
      const titles: string[] = [];
      for (const moment of [1, 2, 3, 4, 5]) {
        const drawing = new Drawing(seed, moment);
        const step = moment === 1 ? steps[0] : drawing.one(steps);
        const title = `Action ${seed}.${moment}`;
        if (step === steps[0]) titles.push(title);
        await step?.does(title);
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
