import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { takeOffLeft } from '../cloud/actions/index.ts';
import { git } from '../cloud/github/git.ts';
import {
  actionRequests,
  attemptRequests,
  type DeliveryMode,
  websiteSourceRequests,
} from '../shared/cloud/index.ts';
import { freePort } from '../stand-ins/free-port.ts';
import { startGitHub } from '../stand-ins/services/index.ts';
import {
  ANN,
  claimed,
  followDecisions,
  insertAction,
  SELECTION,
  startPublishing,
  twoInReview,
} from './support/publishing.ts';

let gitHub: Awaited<ReturnType<typeof startGitHub>>;
let world: Awaited<ReturnType<typeof startPublishing>>;
beforeAll(async () => {
  const port = await freePort();
  gitHub = await startGitHub({
    folder: mkdtempSync(join(tmpdir(), 'github-')),
    returnsTo: `http://localhost:${port}/github/connected`,
  });
  world = await startPublishing({ port, gitHub });
});
afterAll(async () => {
  await world?.cloud.close();
  await gitHub?.close();
});

test.each(['local-first', 'local-production'] satisfies DeliveryMode[])(
  'on the route “%s” exactly what was published is live, in whatever order people decide',
  (mode) => followDecisions(world, mode),
  600_000,
);

const statusOf = async (task: string) =>
  (await world.robin.ask(actionRequests.read, { org: world.org, task })).task;

test('a repository that takes no pushes to a branch is told of by that branch’s name', async () => {
  const { x, decide, on } = await twoInReview(world);
  const stored = gitHub.world.find('robin-vale', 'harbor-bakery').repository;
  if (!stored) throw new Error('There is no such repository.');
  for (const branch of ['main', 'staging']) {
    stored.protectedBranches = [branch];
    const refused = { status: 403, error: expect.stringContaining(`refs/heads/${branch}`) };
    expect(await decide(x, 'publish')).toMatchObject(refused);
    expect(await on('main')).toEqual(['before', 'before']);
    expect((await statusOf(x)).status).toBe('review_staging');
  }
  stored.protectedBranches = [];
  expect(await decide(x, 'publish')).toMatchObject({ status: 200 });
  expect(await on('main')).toEqual(['after', 'before']);
});

test('what was declined while GitHub was out of reach leaves the staging branch afterwards', async () => {
  const { x, decide, on } = await twoInReview(world);
  gitHub.setManner('never');
  expect(await decide(x, 'decline')).toMatchObject({ status: 200 });
  await takeOffLeft(world.cloud);
  gitHub.setManner('at once');
  expect(await on('staging')).toEqual(['after', 'after']);
  await takeOffLeft(world.cloud);
  expect(await on('staging')).toEqual(['before', 'after']);
});

test.each([
  { left: 'at GitHub', isKept: true },
  { left: 'nowhere', isKept: false },
])(
  'what a forced push took from the staging branch, and is left $left, can be published',
  async ({ isKept }) => {
    const { commits, x, y, decide, on } = await twoInReview(world);
    const [to = '', , from] = commits;
    await world.repository.move(ANN, [{ branch: 'staging', from, to }]);
    // The service's own copy may be deleted at any time.
    rmSync(join(world.gitHubFolder, '.cache'), { recursive: true, force: true });
    if (!isKept) await git(world.folder, 'gc', '--prune=now', '--quiet');
    expect(await decide(x, 'publish')).toMatchObject({ status: 200 });
    expect(await on('main')).toEqual([isKept ? 'after' : 'before', 'before']);
    expect(await statusOf(x)).toMatchObject({ phase: isKept ? 'execute' : 'prepare' });
    expect(await decide(y, 'decline')).toMatchObject({ status: 200 });
  },
);

test('after a branch was renamed at GitHub nothing is pushed or skipped, and all goes on with its new name', async () => {
  const { x, y, decide, on } = await twoInReview(world);
  const { robin, org, site, folder, repository } = world;
  const place = { org, site };
  const choose = async (production: string) => {
    const { revision } = await robin.ask(websiteSourceRequests.branches, place);
    const body = { staging: 'staging', production, revision };
    await robin.ask(websiteSourceRequests.saveBranches, { ...place, body });
  };
  await choose('main');
  const order = { title: 'Menu', target: 'x.css', selection: SELECTION };
  const menu = await insertAction(world, { ...order, status: 'needs_approval' });
  await git(folder, 'branch', '--move', 'main', 'trunk');
  const before = await repository.headOf('trunk');

  const missing = expect.stringContaining('has no branch main. Choose the production branch');
  expect(await decide(x, 'publish')).toMatchObject({ status: 409, error: missing });
  expect(await decide(y, 'decline')).toMatchObject({ status: 200 });
  expect(await on('staging')).toEqual(['after', 'before']);
  expect(await decide(menu, 'approve')).toMatchObject({ status: 200 });
  const { attempt = '' } = (await claimed(world)) ?? {};
  const held = { org, task: menu };
  const read = await robin.send(attemptRequests.readSource, { ...held, body: { attempt } });
  expect(read).toMatchObject({ status: 409, error: missing });
  const error = String(Object(read).error);
  await robin.ask(attemptRequests.fail, { ...held, body: { attempt, error, canceled: false } });
  expect(await statusOf(menu)).toMatchObject({ phase: 'prepare', error: missing });
  expect(await repository.headOf('main')).toBeUndefined();
  expect(await repository.headOf('trunk')).toBe(before);

  await choose('trunk');
  expect(await decide(menu, 'retry')).toMatchObject({ status: 200 });
  expect(await claimed(world)).toMatchObject({ id: menu, phase: 'prepare' });
  expect(await decide(x, 'publish')).toMatchObject({ status: 200 });
  expect(await on('trunk')).toEqual(['after', 'before']);
});
