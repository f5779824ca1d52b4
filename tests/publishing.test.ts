import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import { afterAll, beforeAll, expect, inject, test, vi } from 'vitest';
import { repositoryIn } from '../cloud/github/repository.ts';
import { EXAMPLE_ACCOUNT, placeExampleRepositories, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import {
  type ActionDecision,
  actionRequests,
  attemptRequests,
  type DeliveryMode,
} from '../shared/cloud/index.ts';
import { freePort } from '../stand-ins/free-port.ts';
import { startGitHub } from '../stand-ins/services/index.ts';
import { connectGitHub } from './support/github.ts';

// Several Actions change the same lines of the same files, and people decide about them in any order.

const STEPS = Number(process.env.TRELLANE_TEST_STEPS || 12);
const FILES = ['one.css', 'two.css', 'three.css'];
/** Two changes of neighbouring lines can't be told apart, so each line has one that stays between it and the next. */
const LINES = ['a', 'b', 'own', 'next'];
const textOf = (values: Record<string, string>) =>
  LINES.map((name) => `${name}: ${values[name] ?? 0}\n-\n`).join('');
const lineOf = (text: string, name: string) => new RegExp(`^${name}: (.*)$`, 'm').exec(text)?.[1];
const changed = (text: string, name: string, value: string) =>
  text.replace(new RegExp(`^${name}: .*$`, 'm'), `${name}: ${value}`);

interface Change {
  id: string;
  title: string;
  file: string;
  line: string;
}

let gitHub: Awaited<ReturnType<typeof startGitHub>>;
const worlds: Record<string, Awaited<ReturnType<typeof startWorld>>> = {};

beforeAll(async () => {
  // An embedded database would take most of the time.
  const server = inject('databaseServer');
  if (server) process.env.DATABASE_URL = server;
  const port = await freePort();
  gitHub = await startGitHub({
    folder: mkdtempSync(join(tmpdir(), 'github-')),
    returnsTo: `http://localhost:${port}/github/connected`,
  });
  worlds['at GitHub'] = await startWorld({ port, gitHubApp: gitHub.settings });
  worlds['with the service'] = await startWorld({});
});
afterAll(async () => {
  for (const { cloud } of Object.values(worlds)) await cloud.close();
  await gitHub?.close();
});

/** A website with its repository, of which `folder` is where people's pushes arrive. */
async function startWorld(options: Partial<Parameters<typeof startTestCloud>[0]>) {
  const gitHubFolder = mkdtempSync(join(tmpdir(), 'service-'));
  const cloud: TestCloud = await startTestCloud({ gitHubFolder, ...options });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  if (options?.gitHubApp) await connectGitHub(robin, 'robin-vale');
  await placeExampleRepositories(cloud);
  const site = (name: string) =>
    cloud.database
      .selectFrom('websites')
      .select(['id', 'workspace_id as org'])
      .where('name', '=', name)
      .executeTakeFirstOrThrow();
  const { id, org } = await site('Harbor Bakery');
  const staging = (await site('Pinewood Dental')).id;
  const stored = options?.gitHubApp && gitHub.world.find('robin-vale', 'harbor-bakery').repository;
  const folder = stored
    ? gitHub.world.folderOf(stored)
    : join(gitHubFolder, 'robin-vale/harbor-bakery.git');
  return { cloud, robin, org, site: id, staging, repository: repositoryIn(folder) };
}

test.each([
  ['staging', 'with the service'],
  ['local-first', 'at GitHub'],
  ['production', 'with the service'],
  ['local-production', 'at GitHub'],
] as [DeliveryMode, string][])(
  'on the route “%s” exactly what was published is live, in whatever order people decide (code %s)',
  async (mode, place) => {
    const seed = Number(process.env.TRELLANE_TEST_SEED || Date.now() % 1_000_000);
    const log: string[] = [];
    const world = worlds[place];
    if (!world) throw new Error(place);
    await decideAtRandom(world, { mode, seed, log }).catch((error) => {
      throw new Error(`TRELLANE_TEST_SEED=${seed}\n${log.join('\n')}\n${error.message}`, {
        cause: error,
      });
    });
  },
  600_000,
);

async function decideAtRandom(
  { cloud, robin, org, site, staging, repository }: (typeof worlds)[string],
  { mode, seed, log }: { mode: DeliveryMode; seed: number; log: string[] },
) {
  const random = randomFrom(seed);
  const one = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item;
  const isTried = mode === 'staging' || mode === 'local-first';
  const { database } = cloud;
  await database.deleteFrom('tasks').execute();
  const delivery = JSON.stringify({ mode, stagingSiteId: staging, instructions: '' });
  await database
    .insertInto('workflow_settings')
    .values({ site_id: site, revision: 1, delivery })
    .onConflict((conflict) => conflict.column('site_id').doUpdateSet({ delivery }))
    .execute();

  const person = { id: randomUUID(), name: 'Ann', email: 'ann@users.noreply.localhost' };
  async function push(branch: string, message: string, texts: Record<string, string>) {
    const parent = await repository.headOf(branch);
    const files = Object.entries(texts).map(([path, content]) => ({ path, content }));
    await repository.commit({ branch, parent, message, author: person, files });
  }
  async function held(branch: string): Promise<Record<string, string>> {
    const head = await repository.headOf(branch);
    const files = head ? await repository.filesAt(head) : [];
    const own = files.filter(({ path }) => FILES.includes(path));
    const contents = await repository.contentsOf(own);
    return Object.fromEntries(own.map(({ path }, at) => [path, String(contents[at])]));
  }
  const first = Object.fromEntries(FILES.map((file) => [file, textOf({ own: `${seed}` })]));
  await push('main', 'Begin', first);
  if (await repository.headOf('staging')) await push('staging', 'Begin', first);

  /** What the two websites show, and what production is to hold. */
  const websites = { production: { ...first }, staging: { ...first } };
  const published = { ...first };
  const inReview: Change[] = [];
  const stopped: Change[] = [];
  const declined: Change[] = [];
  let breaksNext = false;

  const read = (id: string) => robin.ask(actionRequests.read, { org, task: id });
  async function decide(id: string, action: ActionDecision) {
    const { revision } = (await read(id)).task;
    return robin.send(actionRequests.decide, { org, task: id, body: { action, revision } });
  }

  const note = ({ file, line, title }: Change) => {
    published[file] = changed(published[file] ?? '', line, title);
  };

  /** Does what waits for a worker. */
  async function work(changes: readonly Change[]) {
    const body = { deviceId: DEVICE, deviceName: '', capabilities: [] };
    for (;;) {
      const { task } = await robin.ask(attemptRequests.claim, { org, body });
      if (!task) return;
      const attempt = { org, task: task.id };
      const own = changes.find(({ id }) => id === task.id);
      if (!own) throw new Error(`Nobody wants ${task.title}.`);
      const say = (report: object) =>
        robin.ask(attemptRequests.report, {
          ...attempt,
          body: { attempt: task.attempt, report: { summary: 'Done', ...report } },
        });
      if (task.phase === 'prepare') {
        const source = await robin.ask(attemptRequests.readSource, {
          ...attempt,
          body: { attempt: task.attempt },
        });
        const before = source.files.find(({ path }) => path === own.file)?.content ?? '';
        const files = [{ path: own.file, content: changed(before, own.line, own.title) }];
        await robin.ask(attemptRequests.deliverPrepared, {
          ...attempt,
          body: { attempt: task.attempt, files },
        });
        if (!isTried) note(own);
      } else if (task.phase === 'execute' && breaksNext) {
        breaksNext = false;
        await robin.ask(attemptRequests.fail, {
          ...attempt,
          body: { attempt: task.attempt, error: 'Cut off.', canceled: false },
        });
      } else if (task.phase === 'execute') {
        const { stage = 'production', artifact } = task.delivery ?? {};
        for (const { path, content } of artifact?.files ?? []) websites[stage][path] = content;
        await say({});
      } else {
        const { stage = 'production', artifact } = task.delivery ?? {};
        for (const { path, content } of artifact?.files ?? [])
          expect(websites[stage][path], `${path} as it is checked`).toBe(content);
        await say({ checks: [{ name: 'Line', passed: true, evidence: '' }] });
      }
    }
  }

  /** Where an Action stands after its worker has done what it could. */
  async function follow(change: Change) {
    await work([change]);
    const { task } = await read(change.id);
    for (const list of [inReview, stopped])
      if (list.includes(change)) list.splice(list.indexOf(change), 1);
    if (task.error) stopped.push(change);
    else if (task.status === 'review_staging') inReview.push(change);
    else expect(task.status).toBe('ready_for_review');
    log.push(`  ${task.status} ${task.delivery?.stage} ${task.error ?? ''}`);
  }

  async function approve(number: number) {
    const title = `v${number}`;
    const [file, line] = [one(FILES), one(LINES.slice(0, 2))];
    const { id } = await database
      .insertInto('tasks')
      .values({
        workspace_id: org,
        site_id: site,
        title,
        target: file,
        status: 'needs_approval',
        origin: 'agent',
        source: JSON.stringify({ kind: 'conversation' }),
        selection: JSON.stringify({ provider: 'codex', model: 'm' }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    breaksNext = !isTried && random() < 0.4;
    log.push(`approve ${title} (${file} ${line})${breaksNext ? ', cut off' : ''}`);
    await decide(id, 'approve');
    await follow({ id, title, file, line });
  }

  async function publish(change: Change) {
    breaksNext = random() < 0.3;
    log.push(`publish ${change.title}${breaksNext ? ', cut off' : ''}`);
    const answer = await decide(change.id, 'publish');
    if (answer.status === 200) {
      if ((await read(change.id)).task.delivery?.stage === 'production') note(change);
      return follow(change);
    }
    breaksNext = false;
    log.push(`  ${answer.error}`);
    // Somebody else has to be decided about first, and it is said who.
    const named = inReview.filter(({ title }) => answer.error?.includes(`“${title}”`));
    expect(named.map(({ file, line }) => [file, line])).toContainEqual([change.file, change.line]);
  }

  async function decline(change: Change) {
    log.push(`decline ${change.title}`);
    expect(await decide(change.id, 'decline')).toMatchObject({ status: 200 });
    inReview.splice(inReview.indexOf(change), 1);
    declined.push(change);
  }

  async function commit(number: number) {
    const branch = isTried && random() < 0.4 ? 'staging' : 'main';
    const file = one(FILES);
    const line = branch === 'main' ? one(LINES.slice(0, 3)) : 'next';
    const before = (await held(branch))[file];
    if (!before) return;
    const text = changed(before, line, `ann${number}`);
    log.push(`Ann pushes ${file} ${line} to ${branch}`);
    await push(branch, 'By hand', { [file]: text });
    if (branch === 'staging') return;
    // She brings it to the website, too.
    published[file] = text;
    websites.production[file] = text;
  }

  async function check() {
    const [main, tried] = [await held('main'), await held('staging')];
    expect(main, 'what production holds').toEqual(published);
    if (!stopped.length) expect(websites.production, 'what is live').toEqual(published);
    if (!isTried) return;
    for (const { file, line, title } of inReview) {
      const last = inReview.findLast((other) => other.file === file && other.line === line);
      if (last?.title !== title) continue;
      expect(lineOf(tried[file] ?? '', line), `${title} on the staging branch`).toBe(title);
      const shown = lineOf(websites.staging[file] ?? '', line);
      const isLeft = declined.some((other) => other.title === shown);
      expect(isLeft || shown, `${title} on staging`).toBe(isLeft || title);
    }
    for (const { id, file, line, title } of declined) {
      const { heldBy, task } = await read(id);
      if (lineOf(tried[file] ?? '', line) === title) expect(heldBy).toBe('staging');
      if (lineOf(websites.staging[file] ?? '', line) === title)
        expect(heldBy ?? task.live?.siteId).toBe(heldBy ?? staging);
    }
  }

  for (let step = 0; step < STEPS; step++) {
    const chance = random();
    const [waiting, broken] = [one(inReview), one(stopped)];
    if (chance < 0.2) await commit(step);
    else if (broken && chance < 0.5) {
      log.push(`retry ${broken.title}`);
      await decide(broken.id, 'retry');
      await follow(broken);
    } else if (waiting && chance < 0.55) await publish(waiting);
    else if (waiting && chance < 0.65) await decline(waiting);
    else await approve(step);
    await check();
  }
}

test('a repository that takes no pushes to a branch is told of by that branch’s name', async () => {
  const world = worlds['at GitHub'];
  const stored = gitHub.world.find('robin-vale', 'harbor-bakery').repository;
  if (!world || !stored) throw new Error('There is no such repository.');
  const { cloud, robin, org, site, repository } = world;
  const { database } = cloud;
  await database.deleteFrom('tasks').execute();
  const parent = (await repository.headOf('main')) ?? '';
  const author = { id: randomUUID(), name: 'Ann', email: 'ann@users.noreply.localhost' };
  const files = [{ path: 'kept.css', content: 'new' }];
  const to = await repository.prepare({ parent, message: 'Change', author, files });
  const from = await repository.headOf('staging');
  await repository.move(author, [{ branch: 'staging', from, to }]);
  const artifact = { repository: 'robin-vale/harbor-bakery', revision: to, files: [] };
  const change = { from: parent, to, at: new Date().toISOString(), on: ['staging'] };
  const { id: task } = await database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site,
      title: 'Change',
      status: 'review_staging',
      origin: 'agent',
      source: JSON.stringify({ kind: 'conversation' }),
      delivery: JSON.stringify({ mode: 'staging', stage: 'staging', artifact }),
      open_changes: JSON.stringify([change]),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const body = { action: 'publish', revision: 1 } as const;
  const publish = () => robin.send(actionRequests.decide, { org, task, body });
  for (const branch of ['main', 'staging']) {
    stored.protectedBranches = [branch];
    const refused = { status: 403, error: expect.stringContaining(`refs/heads/${branch}`) };
    expect(await publish()).toMatchObject(refused);
    expect(await repository.headOf('main')).toBe(parent);
    const { task: found } = await robin.ask(actionRequests.read, { org, task });
    expect(found.status).toBe('review_staging');
  }
  stored.protectedBranches = [];
  expect(await publish()).toMatchObject({ status: 200 });
  const held = await repository.filesAt((await repository.headOf('main')) ?? '');
  expect(held.map(({ path }) => path)).toContain('kept.css');
});

test('what was committed to production before its review leaves it with the first “Publish”', async () => {
  const world = worlds['with the service'];
  if (!world) throw new Error('There is no such world.');
  const { cloud, robin, org, site, staging, repository } = world;
  const { database } = cloud;
  await database.deleteFrom('tasks').execute();
  const delivery = { mode: 'staging', stagingSiteId: staging, instructions: '' };
  const setting = { site_id: site, revision: 1, delivery: JSON.stringify(delivery) };
  await database.deleteFrom('workflow_settings').execute();
  await database.insertInto('workflow_settings').values(setting).execute();
  const author = { id: randomUUID(), name: 'Ann', email: 'ann@users.noreply.localhost' };
  const push = async (content: string) => {
    const parent = await repository.headOf('main');
    const files = [{ path: 'old.css', content }];
    return repository.commit({ branch: 'main', parent, message: 'Change', author, files });
  };
  // Somebody has made a staging branch before all of that.
  const to = await push(textOf({}));
  await repository.move(author, [
    { branch: 'staging', from: await repository.headOf('staging'), to },
  ]);
  const ids: Record<string, string> = {};
  for (const [title, values, status] of [
    ['declined', { a: 'declined' }, 'declined'],
    ['waits', { a: 'declined', b: 'waits' }, 'review_staging'],
    ['chosen', { a: 'declined', b: 'waits', own: 'chosen' }, 'review_staging'],
  ] as const) {
    const revision = await push(textOf(values));
    const artifact = {
      repository: 'robin-vale/harbor-bakery',
      revision,
      files: [{ path: 'old.css', content: '' }],
    };
    const tried = { mode: 'staging', stage: 'staging', targetSiteId: staging, artifact };
    const { id } = await database
      .insertInto('tasks')
      .values({
        workspace_id: org,
        site_id: site,
        title,
        status,
        phase: 'qa',
        origin: 'agent',
        source: JSON.stringify({ kind: 'conversation' }),
        delivery: JSON.stringify(tried),
        open_changes: null,
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    ids[title] = id;
    const details = JSON.stringify({ note: `Commit ${revision.slice(0, 10)}` });
    const event = { task_id: id, kind: 'prepared', revision: 1, details };
    await database.insertInto('task_events').values(event).execute();
  }
  // Somebody's own commit stays.
  await push(textOf({ a: 'declined', b: 'waits', own: 'chosen', next: 'ann' }));

  const on = async (branch: string) => {
    const files = await repository.filesAt((await repository.headOf(branch)) ?? '');
    return String(await repository.contentsOf(files.filter(({ path }) => path === 'old.css')));
  };
  const publish = (title: string) =>
    robin.ask(actionRequests.decide, {
      org,
      task: ids[title] ?? '',
      body: { action: 'publish', revision: 1 },
    });
  await publish('chosen');
  expect(await on('main')).toBe(textOf({ own: 'chosen', next: 'ann' }));
  expect(await on('staging')).toBe(textOf({ b: 'waits', own: 'chosen', next: 'ann' }));
  await publish('waits');
  expect(await on('main')).toBe(textOf({ b: 'waits', own: 'chosen', next: 'ann' }));
});

/** Two Actions wait for their review, each with a file of its own. */
async function twoInReview() {
  const world = worlds['with the service'];
  if (!world) throw new Error('There is no such world.');
  const { cloud, robin, org, site, staging, repository } = world;
  const { database } = cloud;
  await database.deleteFrom('tasks').execute();
  const author = { id: randomUUID(), name: 'Ann', email: 'ann@users.noreply.localhost' };
  const parent = await repository.headOf('main');
  const before = ['x.css', 'y.css'].map((path) => ({ path, content: 'before' }));
  const prepared = { message: randomUUID(), author };
  const from = await repository.commit({ ...prepared, branch: 'main', parent, files: before });
  const former = await repository.headOf('staging');
  await repository.move(author, [{ branch: 'staging', from: former, to: from }]);
  const ids: string[] = [];
  let head = from;
  for (const { path } of before) {
    const files = [{ path, content: 'after' }];
    const to = await repository.commit({ ...prepared, branch: 'staging', parent: head, files });
    const artifact = { repository: 'robin-vale/harbor-bakery', revision: to, files };
    const tried = { mode: 'staging', stage: 'staging', targetSiteId: staging, artifact };
    const { id } = await database
      .insertInto('tasks')
      .values({
        workspace_id: org,
        site_id: site,
        title: path,
        status: 'review_staging',
        origin: 'agent',
        source: JSON.stringify({ kind: 'conversation' }),
        delivery: JSON.stringify(tried),
        open_changes: JSON.stringify([
          { from: head, to, at: new Date().toISOString(), on: ['staging'] },
        ]),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    ids.push(id);
    head = to;
  }
  const [x = '', y = ''] = ids;
  const decide = (task: string, action: ActionDecision) =>
    robin.send(actionRequests.decide, { org, task, body: { action, revision: 1 } });
  const on = async (branch: string) => {
    const files = await repository.filesAt((await repository.headOf(branch)) ?? '');
    const own = files.filter(({ path }) => before.some((file) => file.path === path));
    return (await repository.contentsOf(own)).map(String);
  };
  return { database, site, repository, author, from, head, x, y, decide, on };
}

test('people who decide at the same moment get what they are told', async () => {
  const { database, site, x, y, decide, on } = await twoInReview();
  // Somebody else's work on the branches has all of them wait.
  const key = `branches of website ${site}`;
  const until = new Date(Date.now() + 60_000);
  await database.insertInto('running_work').values({ key, holder: randomUUID(), until }).execute();
  const published = decide(x, 'publish');
  await vi.waitFor(async () => {
    const works = await database.selectFrom('running_work').select('key').execute();
    expect(works.map((work) => work.key)).toContain(`decision about Action ${x}`);
  });
  const others = [decide(x, 'decline'), decide(y, 'publish')];
  // Time enough for a decision that waits for nobody.
  await pause(1000);
  await database.deleteFrom('running_work').where('key', '=', key).execute();
  const answers = await Promise.all([published, ...others]);
  expect(answers.map(({ status }) => status)).toEqual([200, 409, 200]);
  expect(await on('main')).toEqual(['after', 'after']);
});

test('a “Publish” that the database could not note can be declined', async () => {
  const { database, x, decide, on } = await twoInReview();
  await sql`alter table task_events add constraint full_disk check (kind <> 'publish') not valid`.execute(
    database,
  );
  const failed = await decide(x, 'publish');
  await sql`alter table task_events drop constraint full_disk`.execute(database);
  expect(failed).toMatchObject({ status: 500 });
  expect(await decide(x, 'decline')).toMatchObject({ status: 200 });
  expect(await on('main')).toEqual(['before', 'before']);
  expect(await on('staging')).toEqual(['before', 'after']);
});

test('staging has what was published, also after somebody has pushed that branch anew', async () => {
  const { repository, author, from, head, x, decide, on } = await twoInReview();
  await repository.move(author, [{ branch: 'staging', from: head, to: from }]);
  expect(await decide(x, 'publish')).toMatchObject({ status: 200 });
  expect(await on('main')).toEqual(['after', 'before']);
  expect(await on('staging')).toEqual(['after', 'before']);
});

test('what another repository holds is prepared anew for the website’s present one', async () => {
  const { database, site, x, decide } = await twoInReview();
  const bind = (name: string) =>
    database
      .updateTable('website_repositories')
      .set({ name })
      .where('site_id', '=', site)
      .execute();
  await bind('pinewood-dental');
  const answer = await decide(x, 'publish').finally(() => bind('harbor-bakery'));
  expect(answer).toMatchObject({ status: 200 });
  const { phase } = await database
    .selectFrom('tasks')
    .select('phase')
    .where('id', '=', x)
    .executeTakeFirstOrThrow();
  expect(phase).toBe('prepare');
});

const DEVICE = randomUUID();

/** The same numbers for the same seed. */
function randomFrom(seed: number) {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}
