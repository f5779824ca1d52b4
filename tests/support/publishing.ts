import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject } from 'vitest';
import type { Database } from '../../cloud/database/index.ts';
import type { Repository } from '../../cloud/github/index.ts';
import { repositoryIn } from '../../cloud/github/repository.ts';
import { EXAMPLE_ACCOUNT, placeExampleRepositories, seedExample } from '../../cloud/seed/index.ts';
import {
  type Caller,
  desktop,
  PASSWORD,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../../cloud/test-cloud.ts';
import {
  type ActionDecision,
  type ActionStatus,
  actionRequests,
  attemptRequests,
  type DeliveryMode,
} from '../../shared/cloud/index.ts';
import type { startGitHub } from '../../stand-ins/services/index.ts';
import { connectGitHub } from './github.ts';

// Several Actions change the same lines of the same files, and people decide about them in any order.

const STEPS = Number(process.env.TRELLANE_TEST_STEPS || 12);
const FILES = ['one.css', 'two.css', 'three.css'];
/** Two changes of neighbouring lines can't be told apart, so each line has one that stays between it and the next. */
/** When an Action may be stopped, or is cut off. */
const STOPS = [
  'cut off',
  'while it prepares',
  'once it has prepared',
  'before it brings files',
  'once it has brought some',
  'once all is brought',
  'while it is checked',
] as const;
const LINES = ['a', 'b', 'own', 'next'];
export const textOf = (values: Record<string, string>) =>
  LINES.map((name) => `${name}: ${values[name] ?? 0}\n-\n`).join('');
const lineOf = (text: string, name: string) => new RegExp(`^${name}: (.*)$`, 'm').exec(text)?.[1];
const changed = (text: string, name: string, value: string) =>
  text.replace(new RegExp(`^${name}: .*$`, 'm'), `${name}: ${value}`);

/** Pushes to the repository herself. */
export const ANN = { id: randomUUID(), name: 'Ann', email: 'ann@users.noreply.localhost' };
const DEVICE = randomUUID();
export const SELECTION = JSON.stringify({ provider: 'codex', model: 'm' });

interface Change {
  id: string;
  title: string;
  file: string;
  line: string;
  /** Its place among all that came to the branches. */
  made?: number;
  /** What has made it. */
  attempt?: string;
}

/** A website, its staging website, and its repository as people's pushes reach it. */
export interface PublishingWorld {
  cloud: { database: Database };
  robin: Caller;
  org: string;
  site: string;
  staging: string;
  /** Where Git keeps it. */
  folder: string;
  repository: Repository;
}

type GitHub = Awaited<ReturnType<typeof startGitHub>>;

/** Its code is with the service itself, or at GitHub. */
export async function startPublishing(at?: { port: number; gitHub: GitHub }) {
  // An embedded database would take most of the time.
  const server = inject('databaseServer');
  if (server) process.env.DATABASE_URL = server;
  const gitHubFolder = mkdtempSync(join(tmpdir(), 'service-'));
  const cloud = await startTestCloud({
    gitHubFolder,
    ...(at && { port: at.port, gitHubApp: at.gitHub.settings }),
  });
  return publishingIn(cloud, gitHubFolder, at?.gitHub);
}

export async function publishingIn(cloud: TestCloud, gitHubFolder: string, gitHub?: GitHub) {
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  if (gitHub) await connectGitHub(robin, 'robin-vale');
  await placeExampleRepositories(cloud);
  const stored = gitHub?.world.find('robin-vale', 'harbor-bakery').repository;
  const folder =
    gitHub && stored
      ? gitHub.world.folderOf(stored)
      : join(gitHubFolder, 'robin-vale/harbor-bakery.git');
  const site = (name: string) =>
    cloud.database
      .selectFrom('websites')
      .select(['id', 'workspace_id as org'])
      .where('name', '=', name)
      .executeTakeFirstOrThrow();
  const { id, org } = await site('Harbor Bakery');
  const staging = (await site('Pinewood Dental')).id;
  const repository = repositoryIn(folder);
  return { cloud, robin, org, site: id, staging, folder, repository, gitHubFolder };
}

/** An Action as it stands at that moment. */
export async function insertAction(
  { cloud, org, site }: Pick<PublishingWorld, 'cloud' | 'org' | 'site'>,
  values: { title: string; status: ActionStatus } & Record<string, string | null>,
): Promise<string> {
  const { id } = await cloud.database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site,
      origin: 'agent',
      source: JSON.stringify({ kind: 'conversation' }),
      ...values,
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  return id;
}

/** Follows people through a dozen decisions. What the websites and branches hold is looked at after each. */
export async function followDecisions(world: PublishingWorld, mode: DeliveryMode) {
  const seed = Number(process.env.TRELLANE_TEST_SEED || Date.now() % 1_000_000);
  const log: string[] = [];
  await decideAtRandom(world, { mode, seed, log }).catch((error) => {
    throw new Error(`TRELLANE_TEST_SEED=${seed}\n${log.join('\n')}\n${error.message}`, {
      cause: error,
    });
  });
}

async function decideAtRandom(
  world: PublishingWorld,
  { mode, seed, log }: { mode: DeliveryMode; seed: number; log: string[] },
) {
  const { cloud, robin, org, site, staging, repository } = world;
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

  async function push(branch: string, message: string, texts: Record<string, string>) {
    const parent = await repository.headOf(branch);
    const files = Object.entries(texts).map(([path, content]) => ({ path, content }));
    await repository.commit({ branch, parent, message, author: ANN, files });
  }
  /** Some Actions make a file of their own. */
  const isNew = (path: string) => path.startsWith(`${mode}-${seed}-`);
  async function held(branch: string): Promise<Record<string, string>> {
    const head = await repository.headOf(branch);
    const files = head ? await repository.filesAt(head) : [];
    const own = files.filter(({ path }) => FILES.includes(path) || isNew(path));
    const contents = await repository.contentsOf(own);
    return Object.fromEntries(own.map(({ path }, at) => [path, String(contents[at])]));
  }
  const first = Object.fromEntries(FILES.map((file) => [file, textOf({ own: `${seed}` })]));
  await push('main', 'Begin', first);
  if (await repository.headOf('staging')) await push('staging', 'Begin', first);

  /** What the two websites show, and what production is to hold. */
  const websites = { production: { ...first }, staging: { ...first } };
  /** What whole deliveries have brought there. What came by hand since, or in part, only a website itself can tell. */
  const delivered: typeof websites = { production: {}, staging: {} };
  const published = { ...first };
  const inReview: Change[] = [];
  const stopped: Change[] = [];
  const declined: Change[] = [];
  const done: Change[] = [];
  /** Also what was reopened since. */
  const everDeclined: Change[] = [];
  let stopsNext: (typeof STOPS)[number] | undefined;
  let commits = 0;

  const read = (id: string) => robin.ask(actionRequests.read, { org, task: id });
  async function decide(id: string, action: ActionDecision) {
    const { revision } = (await read(id)).task;
    return robin.send(actionRequests.decide, { org, task: id, body: { action, revision } });
  }

  const note = ({ file, line, title }: Change) => {
    published[file] = changed(published[file] ?? textOf({}), line, title);
  };

  /** Does what waits for a worker. */
  async function work(changes: readonly Change[]) {
    for (;;) {
      const task = await claimed(world);
      if (!task) return;
      const attempt = { org, task: task.id };
      const own = changes.find(({ id }) => id === task.id);
      const isRemoval = task.delivery?.isRemoval === true;
      if (!own && !isRemoval) throw new Error(`Nobody wants ${task.title}.`);
      const say = (report: object, stopped = false) =>
        robin.ask(attemptRequests.report, {
          ...attempt,
          body: { attempt: task.attempt, stopped, report: { summary: 'Done', ...report } },
        });
      const isStopped = (moment: typeof stopsNext) => {
        if (stopsNext !== moment || isRemoval) return false;
        stopsNext = undefined;
        return true;
      };
      const end = (canceled = true) =>
        robin.ask(attemptRequests.fail, {
          ...attempt,
          body: { attempt: task.attempt, error: 'Cut off.', canceled },
        });
      const { stage = 'production', artifact } = task.delivery ?? {};
      if (own && task.phase === 'prepare') {
        const source = await robin.ask(attemptRequests.readSource, {
          ...attempt,
          body: { attempt: task.attempt },
        });
        if (isStopped('while it prepares')) {
          await end();
          continue;
        }
        const before = source.files.find(({ path }) => path === own.file)?.content ?? textOf({});
        const files = [{ path: own.file, content: changed(before, own.line, own.title) }];
        const stopped = isStopped('once it has prepared');
        await robin.ask(attemptRequests.deliverPrepared, {
          ...attempt,
          body: { attempt: task.attempt, stopped, files },
        });
        own.made = ++commits;
        own.attempt = task.attempt;
        if (!isTried) note(own);
      } else if (task.phase === 'execute') {
        if (isStopped('cut off')) await end(false);
        else if (isStopped('before it brings files')) await end();
        else {
          bring(websites[stage], artifact);
          if (isStopped('once it has brought some')) {
            await noteCommand(world, task.attempt);
            await end();
          } else {
            bring(delivered[stage], artifact);
            await say({}, isStopped('once all is brought'));
          }
        }
      } else if (isStopped('while it is checked')) await end();
      else {
        for (const { path, content } of artifact?.files ?? [])
          expect(delivered[stage][path], `${path} as it is checked`).toBe(content);
        for (const path of artifact?.removed ?? [])
          expect(delivered[stage]).not.toHaveProperty([path]);
        await say({ checks: [{ name: 'Line', passed: true, evidence: '' }] });
      }
    }
  }

  /** Where an Action stands after its worker has done what it could. */
  async function follow(change: Change) {
    await work([change]);
    stopsNext = undefined;
    const { task } = await read(change.id);
    for (const list of [inReview, stopped])
      if (list.includes(change)) list.splice(list.indexOf(change), 1);
    if (task.error || task.status === 'backlog') {
      stopped.push(change);
      await leave(change);
    } else if (task.status === 'review_staging') inReview.push(change);
    else {
      expect(task.status).toBe('ready_for_review');
      done.push(change);
    }
    log.push(`  ${task.status} ${task.delivery?.stage} ${task.error ?? ''}`);
  }

  async function approve(number: number, makesFile = random() < 0.2) {
    const title = `v${number}`;
    const line = one(LINES.slice(0, 2));
    const file = makesFile ? `${mode}-${seed}-${title}.css` : one(FILES);
    const id = await insertAction(world, {
      title,
      target: isNew(file) ? one(FILES) : file,
      status: 'needs_approval',
      selection: SELECTION,
    });
    stopsNext = random() < 0.3 ? one(STOPS) : undefined;
    log.push(`approve ${title} (${file} ${line}) ${stopsNext ?? ''}`);
    await decide(id, 'approve');
    await follow({ id, title, file, line });
    if (stopped.some((change) => change.id === id)) return;
    // What was declined leaves the staging website with these files.
    for (const { id, file, line, title } of isTried ? declined : [])
      if (lineOf(websites.staging[file] ?? '', line) === title)
        expect((await read(id)).heldBy, `${title} on staging`).toContain('staging');
  }

  async function publish(change: Change) {
    stopsNext = random() < 0.3 ? one(STOPS) : undefined;
    log.push(`publish ${change.title} ${stopsNext ?? ''}`);
    const answer = await decide(change.id, 'publish');
    if (answer.status === 200) {
      if ((await read(change.id)).task.delivery?.stage === 'production') note(change);
      return follow(change);
    }
    stopsNext = undefined;
    log.push(`  ${answer.error}`);
    // Somebody else has to be decided about first, and it is said who.
    const named = [...inReview, ...stopped].filter(({ title }) =>
      answer.error?.includes(`“${title}”`),
    );
    expect(named.map(({ file, line }) => [file, line])).toContainEqual([change.file, change.line]);
  }

  async function decline(change: Change) {
    log.push(`decline ${change.title}`);
    expect(await decide(change.id, 'decline')).toMatchObject({ status: 200 });
    for (const list of [inReview, stopped])
      if (list.includes(change)) list.splice(list.indexOf(change), 1);
    declined.push(change);
    everDeclined.push(change);
    await leave(change);
    await work([]);
    const { heldBy } = await read(change.id);
    for (const [stage, branch] of [
      ['staging', 'staging'],
      ['production', 'main'],
    ] as const)
      if (lineOf(delivered[stage][change.file] ?? '', change.line) === change.title)
        expect(heldBy, `${change.title} on ${stage}`).toContain(branch);
  }

  /** It may have been published: its line is what it was before, unless others have built on it. */
  async function leave({ file, line, title }: Change) {
    if (lineOf(published[file] ?? '', line) !== title) return;
    const left = (await held('main'))[file];
    if (left === undefined) delete published[file];
    else published[file] = changed(published[file] ?? '', line, lineOf(left, line) ?? '');
  }

  /** What was declined is wanted after all, in other words. */
  async function reopen(change: Change) {
    const title = `${change.title}again`;
    log.push(`reopen ${change.title} as ${title}`);
    declined.splice(declined.indexOf(change), 1);
    const { id: task, file, line } = change;
    const { revision } = (await read(task)).task;
    const body = { action: 'update', revision, title } as const;
    expect(await robin.send(actionRequests.decide, { org, task, body })).toMatchObject({
      status: 200,
    });
    await decide(task, 'approve');
    await follow({ id: task, title, file, line });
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

  /** What a website shows, but for what was declined after it had come there. */
  const wanted = (files: Record<string, string>) => {
    const left = { ...files };
    for (const { file, line, title } of everDeclined) {
      const text = left[file] ?? '';
      if (lineOf(text, line) !== title) continue;
      const kept = published[file];
      if (kept === undefined) delete left[file];
      else left[file] = changed(text, line, lineOf(kept, line) ?? '');
    }
    return left;
  };

  /** What the copies of those who have prepared it are to show of it. */
  async function checkCopies() {
    const attempts = [...inReview, ...declined, ...done].flatMap(({ attempt }) => attempt ?? []);
    // Its Action went with another website.
    const ofGone = randomUUID();
    const { decided } = await robin.ask(attemptRequests.decidedChanges, {
      org,
      body: { attempts: [...attempts, ofGone] },
    });
    const found = new Map(decided.map(({ attempt, stays }) => [attempt, stays]));
    expect(found.get(ofGone)).toBe(true);
    const expected = [
      [inReview, undefined],
      [declined, false],
      [done, true],
    ] as const;
    for (const [changes, stays] of expected)
      for (const { title, attempt } of changes)
        if (attempt) expect(found.get(attempt), `${title} in a copy`).toBe(stays);
  }

  async function check() {
    const [main, tried] = [await held('main'), await held('staging')];
    expect(main, 'what production holds').toEqual(published);
    for (const { id, file, line, title } of [...declined, ...stopped])
      for (const [branch, files] of Object.entries(isTried ? { main, staging: tried } : { main }))
        if (lineOf(files[file] ?? '', line) === title)
          expect((await read(id)).heldBy, `${title} on ${branch}`).toContain(branch);
    for (const { file, line, title } of stopped)
      if (lineOf(main[file] ?? '', line) === title)
        expect(lineOf(websites.production[file] ?? '', line), `${title}, which rests`).toBe(title);
    if (!stopped.length) expect(wanted(websites.production), 'what is live').toEqual(published);
    await checkCopies();
    if (!isTried) return;
    const waiting = [...inReview, ...stopped];
    for (const { file, line, title, made = 0 } of inReview) {
      const isCovered = waiting.some(
        (other) => other.file === file && other.line === line && (other.made ?? 0) > made,
      );
      if (isCovered) continue;
      expect(lineOf(tried[file] ?? '', line), `${title} on the staging branch`).toBe(title);
      const shown = lineOf(websites.staging[file] ?? '', line);
      const isLeft = declined.some((other) => other.title === shown);
      expect(isLeft || shown, `${title} on staging`).toBe(isLeft || title);
    }
    for (const { id, file, line, title } of declined) {
      const { heldBy, task } = await read(id);
      if (lineOf(websites.staging[file] ?? '', line) === title)
        expect([task.live?.siteId, task.delivery?.triedOn, heldBy && staging]).toContain(staging);
    }
  }

  if (isTried) {
    await approve(STEPS, true);
    for (const change of [...inReview]) await decline(change);
    await approve(STEPS + 1);
    await check();
  }
  for (let step = 0; step < STEPS; step++) {
    const chance = random();
    const [waiting, broken, unwanted] = [one(inReview), one(stopped), one(declined)];
    if (chance < 0.2) await commit(step);
    else if (broken && chance < 0.32) await decline(broken);
    else if (broken && chance < 0.5) {
      log.push(`retry ${broken.title}`);
      // What has stayed there may have been built upon since.
      const hasStayed = (await read(broken.id)).heldBy?.includes('main');
      await decide(broken.id, 'retry');
      const { phase, delivery } = (await read(broken.id)).task;
      if (!hasStayed && phase !== 'prepare' && delivery?.stage === 'production') note(broken);
      await follow(broken);
    } else if (waiting && chance < 0.5) await publish(waiting);
    else if (waiting && chance < 0.65) await decline(waiting);
    else if (unwanted && chance < 0.72) await reopen(unwanted);
    else await approve(step);
    await check();
  }
}

/** By a command, as all files come to a website. */
export async function noteCommand(
  { cloud: { database }, org, site }: Pick<PublishingWorld, 'cloud' | 'org' | 'site'>,
  attempt = '',
) {
  const { user_id } = await database
    .selectFrom('task_attempts')
    .select('user_id')
    .where('id', '=', attempt)
    .executeTakeFirstOrThrow();
  const now = new Date();
  const run = { id: randomUUID(), attempt_id: attempt, begun_at: now, ended_at: now };
  await database
    .insertInto('server_commands')
    .values({ ...run, workspace_id: org, site_id: site, user_id })
    .execute();
}

function bring(
  website: Record<string, string>,
  artifact: { files?: { path: string; content: string }[]; removed?: string[] } | undefined,
) {
  for (const { path, content } of artifact?.files ?? []) website[path] = content;
  for (const path of artifact?.removed ?? []) delete website[path];
}

/** What a computer of the person is to do now. */
export async function claimed({ robin, org }: Pick<PublishingWorld, 'robin' | 'org'>) {
  const body = desktop({ deviceId: DEVICE, deviceName: '' });
  return (await robin.ask(attemptRequests.claim, { org, body })).task;
}

/** Two Actions wait for their review, each with a file of its own. Others may have changed the first file before. */
export async function twoInReview(world: PublishingWorld, ...earlier: string[]) {
  const { cloud, org, staging, repository } = world;
  const { database } = cloud;
  await database.deleteFrom('tasks').execute();
  const parent = await repository.headOf('main');
  const before = ['x.css', 'y.css'].map((path) => ({ path, content: 'before' }));
  const prepared = { message: randomUUID(), author: ANN };
  const from = await repository.commit({ ...prepared, branch: 'main', parent, files: before });
  const former = await repository.headOf('staging');
  await repository.move(ANN, [{ branch: 'staging', from: former, to: from }]);
  const ids: string[] = [];
  const commits = [from];
  const changes = [
    ...earlier.map((content) => ({ path: 'x.css', content })),
    ...before.map(({ path }) => ({ path, content: 'after' })),
  ];
  for (const { path, content } of changes) {
    const [parent = ''] = commits.slice(-1);
    const files = [{ path, content }];
    const to = await repository.commit({ ...prepared, branch: 'staging', parent, files });
    commits.push(to);
    const artifact = { repository: 'robin-vale/harbor-bakery', revision: to, files };
    const changes = [{ from: parent, to }];
    const tried = { mode: 'staging', stage: 'staging', targetSiteId: staging, artifact, changes };
    const change = { from: parent, to, at: new Date().toISOString(), on: ['staging'] };
    const id = await insertAction(world, {
      title: path,
      status: 'review_staging',
      selection: SELECTION,
      delivery: JSON.stringify(tried),
      open_changes: JSON.stringify([change]),
    });
    ids.push(id);
  }
  const [x = '', y = ''] = ids.slice(-2);
  const decide = (task: string, action: ActionDecision) =>
    world.robin.send(actionRequests.decide, { org, task, body: { action, revision: 1 } });
  const on = async (branch: string) => {
    const files = await repository.filesAt((await repository.headOf(branch)) ?? '');
    const own = files.filter(({ path }) => before.some((file) => file.path === path));
    return (await repository.contentsOf(own)).map(String);
  };
  return { commits, x, y, decide, on };
}

/** The same numbers for the same seed. */
export function randomFrom(seed: number) {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}
