/*
 * Runs one service several times over the same database and data folder to check how it treats
 * work after a restore. The first run leaves a claimed task, an approved but unclaimed one, an
 * overdue schedule and a waiting skill task. An empty file named `restored` then makes the next
 * start hold all of these back with an error or a decline. A last start without that file shows
 * that a task retried by a person is handed out again.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { actionRequests, attemptRequests, workspaceRequests } from '../shared/cloud/index.ts';
import { startDueWork } from './schedules/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from './seed/index.ts';
import {
  desktop,
  freshDatabase,
  freshDataFolder,
  PASSWORD,
  signInCookie,
  startTestCloud,
} from './test-cloud.ts';

// Services are started in them, which takes a busy machine its time.
vi.setConfig({ testTimeout: 180_000 });

test('a restored service does nothing again that was done since the backup, until somebody asks for it', async () => {
  const { DATABASE_URL } = process.env;
  // With DATABASE_URL set, the test gets its own database on that server and drops it at the end;
  // otherwise the database lies in the data folder itself.
  const onServer = DATABASE_URL ? await freshDatabase(DATABASE_URL) : undefined;
  const folder = onServer ? mkdtempSync(join(tmpdir(), 'restored-')) : await freshDataFolder();
  // Each start gets the same database, folder and key file, so the cookie from the first run still
  // serves in the later ones.
  const start = () =>
    startTestCloud({
      database: onServer?.place ?? { kind: 'folder', folder },
      dataFolder: folder,
      keyFile: join(folder, 'key'),
    });
  let cloud = await start();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const cookie = await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
  const org = (await cloud.caller(cookie).ask(workspaceRequests.list, {})).workspaces[0]?.id ?? '';
  // Without the seeded work, a claim can only return what this test has made.
  await cloud.database.deleteFrom('schedules').execute();
  await cloud.database.deleteFrom('tasks').execute();
  const site = await cloud.database
    .selectFrom('websites')
    .select('id')
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const ofSite = { workspace_id: org, site_id: site.id };
  const actions = await cloud.database
    .insertInto('tasks')
    .values(
      ['Begun', 'Queued'].map((title) => ({
        ...ofSite,
        title,
        status: 'needs_approval' as const,
        origin: 'human',
        source: JSON.stringify({ kind: 'conversation' }),
        selection: JSON.stringify({ provider: 'codex', model: 'm' }),
      })),
    )
    .returning('id')
    .execute();
  const [begun = '', queued = ''] = actions.map(({ id }) => id);
  const read = async (task: string) =>
    (await cloud.caller(cookie).ask(actionRequests.read, { org, task })).task;
  // The revision is read right before each decision, because the earlier steps and restarts may
  // have changed it.
  const decide = async (task: string, action: 'approve' | 'retry') => {
    const { revision } = await read(task);
    await cloud
      .caller(cookie)
      .ask(actionRequests.decide, { org, task, body: { action, revision } });
  };
  const deviceId = randomUUID();
  const claim = async () => {
    const body = desktop({ deviceId });
    return (await cloud.caller(cookie).ask(attemptRequests.claim, { org, body })).task?.title;
  };
  await decide(begun, 'approve');
  await decide(queued, 'approve');
  // Only the first task is claimed, so the two differ when the service stops: one in progress, one
  // still waiting for a desktop.
  expect(await claim()).toBe('Begun');
  const due = new Date(Date.now() - 60_000);
  const daily = { cadence: 'daily' as const, timezone: 'UTC', starts_at: due, next_due: due };
  await cloud.database
    .insertInto('schedules')
    .values({ ...ofSite, kind: 'saved', task_id: queued, ...daily })
    .execute();
  // A skill's look at the website.
  const look = { phase: 'generate', status: 'queued', waiting: true } as const;
  await cloud.database
    .insertInto('tasks')
    .values({ ...ofSite, ...look, title: 'Look', origin: 'agent', source: '{"kind":"skill"}' })
    .execute();
  await cloud.close();

  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  // Written while the service is down, since the next start looks for it and removes it; the start
  // after that is an ordinary one.
  writeFileSync(join(folder, 'restored'), '');
  cloud = await start();
  log.mockRestore();
  expect(existsSync(join(folder, 'restored'))).toBe(false);
  const restored = expect.stringContaining('restored from a backup');
  expect(await claim()).toBeUndefined();
  expect(await read(begun)).toMatchObject({ status: 'in_progress', error: restored });
  expect(await read(queued)).toMatchObject({ status: 'backlog', error: restored });
  // Nobody would find that in the backlog, or could retry it there.
  const looks = cloud.database.selectFrom('tasks').selectAll().where('phase', '=', 'generate');
  expect(await looks.execute()).toMatchObject([{ status: 'declined', waiting: false }]);
  // The schedule was due a minute ago, yet it only gets the error and a later date, and the claim
  // below still finds nothing.
  await startDueWork(cloud);
  const schedule = await cloud.database.selectFrom('schedules').selectAll().executeTakeFirst();
  expect(schedule).toMatchObject({ last_error: restored, status: 'active' });
  expect(+(schedule?.next_due ?? 0)).toBeGreaterThan(Date.now());
  expect(await claim()).toBeUndefined();

  await decide(queued, 'retry');
  await cloud.close();
  cloud = await start();
  expect(await claim()).toBe('Queued');
  await cloud.close();
  await onServer?.drop();
});
