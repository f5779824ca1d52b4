/*
 * Starts one cloud and drives it from outside, through its pages, its typed requests and the real
 * Git program. The tests share that cloud's database and repositories and build on each other in
 * the order they stand: the third one seeds the example, and those after it sign in to the
 * example's account. The choice of a repository for a website also lasts from one test to the
 * next, so several first ask what is bound and name it as the one to replace. Access is changed by
 * requests or by rows written straight to the database, and is then measured by whether a clone, a
 * push or a page still works.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { accountRequests, teamRequests, websiteSourceRequests } from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, placeExampleRepositories, seedExample } from '../seed/index.ts';
import {
  PASSWORD,
  type Person,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../test-cloud.ts';

let cloud: TestCloud;
/**
 * The tests need to know this folder themselves: one of them puts a file in the way of a
 * repository here.
 */
const gitHubFolder = mkdtempSync(join(tmpdir(), 'github-'));
beforeAll(async () => {
  cloud = await startTestCloud({ gitHubFolder });
});
afterAll(() => cloud.close());

/** Opens the page behind “Connect” and names an account there. */
async function connect(person: Person) {
  const { url } = await person.ask(accountRequests.connectGitHub, {});
  const state = new URL(url).searchParams.get('state') ?? '';
  const allow = async (login: string) => {
    // No cookie goes along, so the `state` from the address alone tells the service whose account
    // is being connected. The returned function can be called repeatedly, which lets a test try
    // several names on the same page.
    const answer = await fetch(url, {
      method: 'POST',
      body: new URLSearchParams({ login, state }),
    });
    const text = await answer.text();
    // The key is the 40 hex digits that the page shows after success. It is undefined when the
    // page shows none, so callers fall back to an empty string.
    return { status: answer.status, text, key: /<code>([0-9a-f]{40})<\/code>/.exec(text)?.[1] };
  };
  return { url, allow };
}

test('the page behind “Connect” connects the account of the person who opened it, once', async () => {
  const person = await cloud.person('ana@example.com');
  const connection = () => person.ask(accountRequests.gitHubConnection, {});
  expect(await connection()).toMatchObject({ connected: false, login: '', gitHub: null });

  const { url, allow } = await connect(person);
  expect(await (await fetch(url)).text()).toContain('<b>ana@example.com</b>');
  // A name that can't be an account is refused without using up the page: the next call sends a
  // proper name with the same `state`.
  expect((await allow('"><script>')).status).toBe(400);
  expect(await connection()).toMatchObject({ connected: false, login: '', gitHub: null });
  expect((await allow('Ana-Codes')).status).toBe(200);
  expect(await connection()).toMatchObject({ connected: true, login: 'Ana-Codes' });
  // Sending the same name twice is harmless and still shows a key. Once the page has been used,
  // another name gets 404, and so does opening the page again.
  expect(await allow('Ana-Codes')).toMatchObject({ status: 200, key: expect.any(String) });
  expect((await allow('somebody-else')).status).toBe(404);
  expect((await fetch(url)).status).toBe(404);
});

test('an account that another person has connected is refused, also after they have left it', async () => {
  const first = await cloud.person('first@example.com');
  const second = await cloud.person('second@example.com');
  await (await connect(first)).allow('shared-name');
  // A second page moves the first person on to another name. The old one must stay theirs, or the
  // next person could take over whatever is tied to it. It is asked for below in other capitals,
  // so the comparison has to ignore case.
  await (await connect(first)).allow('newer-name');
  const { allow } = await connect(second);
  expect(await allow('Shared-Name')).toMatchObject({ status: 409 });
  expect(await second.ask(accountRequests.gitHubConnection, {})).toMatchObject({
    connected: false,
  });
  // The refusal didn't spend the page: the same `state` still connects a free name.
  expect(await allow('own-name')).toMatchObject({ status: 200 });
});

test('people clone and push with ordinary Git, as far as a repository is theirs or shared', async () => {
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  // A start that is interrupted leaves nothing that keeps the next one from it.
  const half = join(gitHubFolder, 'robin-vale/pinewood-dental.git');
  mkdirSync(dirname(half), { recursive: true });
  // A plain file now stands where the repository's folder belongs, so placing the examples fails
  // partway. Once it is removed, the same call has to succeed on top of whatever the first attempt
  // left.
  writeFileSync(half, '');
  const placed = () => placeExampleRepositories(cloud);
  await expect(placed()).rejects.toThrow();
  rmSync(half);
  await placed();
  const guest = await cloud.person('guest@example.com');
  const { key = '' } = await (await connect(guest)).allow('guest');
  const git = gitAgainst(cloud.origin);
  // Two kinds of credentials work with Git: the account's password for the example's owner, and
  // the key from the connect page for the guest. The password is encoded because it becomes part
  // of a URL, where a character such as @ or / would split the address.
  const [owner, other] = [`robin-vale:${encodeURIComponent(PASSWORD)}`, `guest:${key}`];

  // The capitals are deliberate: the later clones write the same repository in lower case, with
  // and without `.git`.
  const folder = await git.clone(owner, 'robin-vale/Harbor-Bakery');
  expect(readFileSync(join(folder, 'style.css'), 'utf8')).toContain('Version: 1.2.0');
  // Git ends each subject with a newline, so splitting leaves an empty last item: 4 items mean 3
  // commits.
  expect((await git.in(folder, 'log', '--format=%s')).split('\n')).toHaveLength(4);
  // More than Git sends at once.
  writeFileSync(join(folder, 'picture.bin'), randomBytes(3_000_000));
  // Random bytes don't compress, so the push stays near 3,000,000 bytes. That is above the 1 MiB
  // which Git gathers by default before it switches to sending in chunks, so the service has to
  // accept a body without a stated length.
  await git.in(folder, 'add', '.');
  await git.in(folder, 'commit', '-qm', 'Add a picture');
  await git.in(folder, 'push', '-q');

  // A wrong key and a right key without a share must both fail; the second shows that being known
  // isn't enough.
  for (const stranger of ['guest:wrong', other])
    await expect(git.clone(stranger, 'robin-vale/harbor-bakery')).rejects.toThrow();
  const bakery = { owner: 'robin-vale', name: 'harbor-bakery' };
  // Calling this again changes the access in the existing row, because owner, name and login
  // together identify a share. That is how the guest goes from reading to writing below without a
  // new key.
  const share = (access: 'read' | 'write') =>
    cloud.database
      .insertInto('github_collaborators')
      .values({ ...bakery, login: 'guest', access, user_id: guest.user.id })
      .onConflict((conflict) =>
        conflict.columns(['owner', 'name', 'login']).doUpdateSet({ access }),
      )
      .execute();
  await share('read');
  const copy = await git.clone(other, 'robin-vale/harbor-bakery.git');
  await git.in(copy, 'commit', '-q', '--allow-empty', '-m', 'From the guest');
  // The error of a failed program includes what Git wrote to its error output, so the status that
  // the service answered can be looked for in the message.
  await expect(git.in(copy, 'push', '-q')).rejects.toThrow('403');
  await share('write');
  await git.in(copy, 'push', '-q');
  const { accessPage = '' } = await guest.ask(accountRequests.gitHubConnection, {});
  const list = async (cookie: string) => (await fetch(accessPage, { headers: { cookie } })).text();
  expect(await list(guest.cookie)).toContain('robin-vale/harbor-bakery: you may write');
  expect(await list('')).toContain('Sign in first');
  // The guest cloned after the picture was pushed, so their commit stands on top of it and the
  // owner's pull needs no merge.
  await git.in(folder, 'pull', '-q');
  expect(await git.in(folder, 'log', '-1', '--format=%s')).toBe('From the guest\n');
});

test('a website’s source is found, chosen, read and fetched by whoever’s account reaches it', async () => {
  const owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Pinewood Dental')
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  expect(await owner.ask(websiteSourceRequests.binding, place)).toEqual({
    repository: null,
    branch: null,
  });
  // Without a chosen repository there is no tree to read. The code beside the status lets a caller
  // tell this conflict from the others that also answer 409.
  expect(await owner.send(websiteSourceRequests.tree, place)).toMatchObject({
    status: 409,
    code: 'website_repository_required',
  });
  const rename = (name: string) =>
    cloud.database.updateTable('websites').set({ name }).where('id', '=', site.id).execute();
  // The suggestion follows the website's name, and this one leads to no repository. The old name
  // has to come back afterwards, both for the suggestion below and because the next tests look the
  // website up by it.
  await rename('Стоматологія «Сосна»');
  expect(await owner.ask(websiteSourceRequests.suggestion, place)).toEqual({
    suggestion: null,
    ambiguous: false,
  });
  await rename('Pinewood Dental');
  const { suggestion } = await owner.ask(websiteSourceRequests.suggestion, place);
  const repository = suggestion?.repository ?? '';
  expect(repository).toBe('robin-vale/pinewood-dental');
  // With `match` set, a repository that doesn't fit the website is refused even though the owner
  // can reach it; the suggested one passes.
  const match = (named: string) =>
    owner.send(websiteSourceRequests.bind, { ...place, body: { repository: named, match: true } });
  expect(await match('robin-vale/harbor-bakery')).toMatchObject({ status: 409 });
  expect(await match(repository)).toMatchObject({ status: 200, repository });

  const { revision, files } = await owner.ask(websiteSourceRequests.tree, place);
  expect(files.map(({ path }) => path)).toContain('parts/header.html');
  const body = { path: 'style.css', revision };
  expect((await owner.ask(websiteSourceRequests.file, { ...place, body })).content).toContain(
    'Theme Name: Harbor',
  );
  // The query differs from the file in its capitals and is still found. The exact comparison also
  // proves that no other file is listed.
  const found = await owner.ask(websiteSourceRequests.search, {
    ...place,
    body: { query: 'BORDER-left' },
  });
  expect(found.matches).toEqual([
    { path: 'style.css', excerpt: expect.stringContaining('border-left') },
  ]);
  // The revision is the current one, so the refusal can't come from outdated knowledge: the
  // repository already has files, and seeding must not write over them.
  const seed = { revision, files: [{ path: 'a', content: 'YQ==', executable: false }] };
  expect(await owner.send(websiteSourceRequests.seed, { ...place, body: seed })).toMatchObject({
    status: 409,
  });

  const folder = mkdtempSync(join(tmpdir(), 'clone-'));
  const address = `${cloud.origin}/api/workspaces/${place.org}/sites/${place.site}/repository/git`;
  const git = gitAgainst(cloud.origin);
  // Git sends the sign-in cookie as an extra header. Given before the command, the setting holds
  // for that one call and isn't stored in the copy, so the push below has to repeat it.
  const header = ['-c', `http.extraHeader=Cookie: ${owner.cookie}`];
  await git.in(folder, ...header, 'clone', '-q', address, 'copy');
  const copy = join(folder, 'copy');
  expect((await git.in(copy, 'rev-parse', 'HEAD')).trim()).toBe(revision);
  await git.in(copy, 'commit', '-q', '--allow-empty', '-m', 'x');
  // The cookie is valid here, so the failure shows that this address gives code out but takes none
  // in. The clone after it fails for want of a cookie.
  await expect(git.in(copy, ...header, 'push', '-q')).rejects.toThrow();
  await expect(git.in(folder, 'clone', '-q', address, 'stranger')).rejects.toThrow();
});

test('the names of a website’s branches are saved over those that the person has read', async () => {
  const owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Pinewood Dental')
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  // The revision is the one the person has read. A save passes only if it equals the stored one,
  // and then raises it by one.
  const save = (production: string, revision: number) =>
    owner.send(websiteSourceRequests.saveBranches, {
      ...place,
      body: { staging: 'next', production, revision },
    });
  // Revision 0 is the current one throughout, so each refusal is about the name itself. The name
  // is also passed to `expect`, which shows it when one of them fails.
  for (const name of [
    '',
    ' ',
    'a b',
    '-d',
    'a..b',
    '/a',
    'a/',
    'a//b',
    '.a',
    'a/.b',
    'a.lock',
    'a^',
    'x@{1}',
  ])
    expect(await save(name, 0), name).toMatchObject({
      status: 400,
      error: 'Use a Git branch name, such as staging or main.',
    });
  // Git itself accepts these names, but a shell would act on the characters in them. They get a
  // different sentence, so that people don't go looking for a mistake in Git's rules.
  for (const name of ['a;id', '$(id)', "a'b", '{--upload-pack=id,x}'])
    expect(await save(name, 0), name).toMatchObject({
      status: 400,
      error: expect.stringContaining('a command line carries out'),
    });
  // The default names and revision 0 are still there: none of the refused saves has stored
  // anything.
  expect(await owner.ask(websiteSourceRequests.branches, place)).toEqual({
    repository: 'robin-vale/pinewood-dental',
    staging: 'staging',
    production: 'main',
    revision: 0,
  });
  expect(await save('release/2.x', 0)).toMatchObject({ status: 200 });
  // The revision is 1 by now. Both the outdated 0 and the 2 that doesn't exist yet are refused, so
  // it is compared for equality and not merely for being recent enough.
  for (const old of [0, 2]) expect(await save('late', old)).toMatchObject({ status: 409 });
  expect(await save('наживо', 1)).toMatchObject({ status: 200 });
  expect(await owner.ask(websiteSourceRequests.branches, place)).toMatchObject({
    staging: 'next',
    production: 'наживо',
    revision: 2,
  });
  // One that the website has goes on.
  const production = 'release(2)';
  // Writing the row directly gets a name past the check that `save` meets, and leaves the revision
  // at 2.
  await cloud.database
    .updateTable('workflow_branches')
    .set({ production })
    .where('site_id', '=', site.id)
    .execute();
  expect(await save(production, 2)).toMatchObject({ status: 200 });
  // The save before has raised the revision to 3, so this one is up to date. It fails because the
  // exception holds for the name already stored, not for others of the same shape.
  expect(await save('release(3)', 3)).toMatchObject({ status: 400 });
});

test('a new repository takes a website’s theme, and gives up only what GitHub put there', async () => {
  const owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'North Trail Outfitters')
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  const create = (repository: string) =>
    owner.send(websiteSourceRequests.create, { ...place, body: { repository } });
  // The owner part has to be the person's own account; under another one nothing is created.
  expect(await create('somebody/northtrail')).toMatchObject({ status: 400 });
  expect(await create('robin-vale/northtrail')).toMatchObject({ status: 200, bound: true });
  expect(await create('robin-vale/northtrail')).toMatchObject({ status: 409 });

  // A colleague whose account doesn't reach it, and an agent that wants one for a plugin, take it from nobody.
  const taken = {
    status: 409,
    error: expect.stringMatching(/has the repository robin-vale\/north.*not replaced/),
  };
  expect(await create('robin-vale/forms')).toMatchObject(taken);
  // `replaces` has to name the repository that is bound at that moment. Leaving it out or naming a
  // different one is refused, so nobody changes the choice without knowing what they take away.
  const bind = (body: object) =>
    owner.send(websiteSourceRequests.bind, { ...place, body: { ...body, repository: other } });
  const other = 'robin-vale/harbor-bakery';
  expect(await bind({})).toMatchObject(taken);
  expect(await bind({ replaces: 'robin-vale/forms' })).toMatchObject(taken);
  expect(await bind({ replaces: 'robin-vale/northtrail' })).toMatchObject({ repository: other });
  // Now harbor-bakery is bound, so the wording in `taken`, which looks for a name with “north”, no
  // longer fits and only the status is compared.
  expect(await create('robin-vale/forms')).toMatchObject({ status: 409 });
  const back = { repository: 'robin-vale/northtrail', replaces: other };
  await owner.ask(websiteSourceRequests.bind, { ...place, body: back });
  // The state is read anew before each seed, so the revision is always current and a 409 can only
  // be about the files that are already there.
  const seed = async (path: string) => {
    const { revision } = await owner.ask(websiteSourceRequests.seedState, place);
    const files = [{ path, content: 'YQ==', executable: false }];
    return owner.send(websiteSourceRequests.seed, { ...place, body: { revision, files } });
  };
  expect(await seed('README.md')).toMatchObject({ status: 200 });
  expect(await seed('README.md')).toMatchObject({ replacedExisting: ['README.md'] });
  expect(await seed('style.css')).toMatchObject({ status: 200, replacedExisting: [] });
  // A README gave way above, but now the repository holds a `style.css` from a seed, and that
  // closes it to further ones.
  expect(await seed('other.css')).toMatchObject({ status: 409 });
});

/** An admin who has come to the example's workspace, with an account at GitHub. */
async function colleague(email: string, login: string) {
  const owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Orchard Lane')
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  const person = await cloud.person(email);
  const { key = '' } = await (await connect(person)).allow(login);
  // The membership is written directly, without an invitation. Tests that remove the person can
  // let them in again the same way.
  await cloud.database
    .insertInto('members')
    .values({ workspace_id: place.org, user_id: person.user.id, role: 'admin' })
    .execute();
  return { owner, place, person, key };
}

test('what was made for a website stays with its workspace, and whoever leaves takes only their own along', async () => {
  const { owner, place, person: ed, key } = await colleague('ed@example.com', 'ed-stone');
  const create = (repository: string) =>
    ed.ask(websiteSourceRequests.create, { ...place, body: { repository } });
  const read = (repository: string) =>
    gitAgainst(cloud.origin).clone(`ed-stone:${key}`, repository);
  // Asks what the person would still reach after leaving the workspace, which the owner can see
  // before removing them.
  const left = async () =>
    (await owner.ask(teamRequests.memberAccess, { org: place.org, user: ed.user.id }))
      .reachesAnyway;
  const accessPage = async (repository: string, { cookie } = owner) =>
    (await fetch(`${cloud.origin}/github/${repository}/settings/access`, { headers: { cookie } }))
      .status;

  await create('ed-stone/orchard');
  await read('ed-stone/orchard');
  expect(await owner.send(websiteSourceRequests.seedState, place)).toMatchObject({ status: 200 });
  // The repository lies under the colleague's account but was created for the website. So the
  // workspace's owner may open its settings, and nothing is listed as going along with the
  // colleague.
  expect([await accessPage('ed-stone/orchard'), await left()]).toEqual([200, []]);
  // His own, which he lets the website use.
  const own = { owner: 'ed-stone', name: 'starter' };
  // Created without any website, so it stays the colleague's own even after being bound: the owner
  // gets 404 for its settings, and it is listed as still reachable after a removal.
  await cloud.github.create(ed.user.id, own);
  const body = { repository: 'ed-stone/starter', match: false, replaces: 'ed-stone/orchard' };
  await ed.ask(websiteSourceRequests.bind, { ...place, body });
  expect([await accessPage('ed-stone/starter'), await left()]).toEqual([404, ['ed-stone/starter']]);

  await owner.ask(teamRequests.removeMember, { org: place.org, user: ed.user.id });
  // By now the website uses the other repository, yet this one still belongs to the workspace:
  // what counts is what it was made for, not what is bound at present.
  await expect(read('ed-stone/orchard')).rejects.toThrow();
  expect(await accessPage('ed-stone/orchard', ed)).toBe(404);
  await read('ed-stone/starter');
});

test('whoever has made a website’s repository works there only while they may work on the website', async () => {
  const owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const [first, other] = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id', 'hosting_id'])
    .where('name', 'in', ['Orchard Lane', 'Pinewood Dental'])
    .orderBy(({ eb }) => eb('name', '=', 'Orchard Lane'), 'desc')
    .execute();
  if (!first || !other) throw new Error('The example has other websites.');
  const org = first.workspace_id;
  const una = await cloud.person('una@example.com');
  const { key = '' } = await (await connect(una)).allow('una-reed');
  // Within this test the name hides `join` from `node:path`. A second call changes the role of the
  // existing member.
  const join = (role: 'admin' | 'reviewer') =>
    cloud.database
      .insertInto('members')
      .values({ workspace_id: org, user_id: una.user.id, role })
      .onConflict((known) => known.columns(['workspace_id', 'user_id']).doUpdateSet({ role }))
      .execute();
  const letInto = (site_id: string) =>
    cloud.database
      .insertInto('resource_grants')
      .values({ workspace_id: org, user_id: una.user.id, site_id, access: 'operate' })
      .execute();
  const read = () => gitAgainst(cloud.origin).clone(`una-reed:${key}`, 'una-reed/orchard');

  await join('admin');
  const { repository: replaces } = await owner.ask(websiteSourceRequests.binding, {
    org,
    site: first.id,
  });
  // An earlier test may have left a repository bound, which must then be named. When there is
  // none, `replaces` is null and the spread adds no property at all.
  const body = { repository: 'una-reed/orchard', ...(replaces && { replaces }) };
  await una.ask(websiteSourceRequests.create, { org, site: first.id, body });
  await read();
  await join('reviewer');
  await expect(read()).rejects.toThrow();

  // Removed, and invited again to another client's website.
  await owner.ask(teamRequests.removeMember, { org, user: una.user.id });
  // This grant is for one website and doesn't make her a member again. A grant for the other
  // website opens nothing here; only the one for the website that the repository was made for
  // does.
  await letInto(other.id);
  await expect(read()).rejects.toThrow();
  await letInto(first.id);
  await read();
});

test('whoever is removed while they send or read a website’s code sends and reads no more', async () => {
  const { owner, place, person: ivo, key } = await colleague('ivo@example.com', 'ivo-marsh');
  const { repository: replaces } = await owner.ask(websiteSourceRequests.binding, place);
  const body = { repository: 'ivo-marsh/orchard', ...(replaces && { replaces }) };
  await ivo.ask(websiteSourceRequests.create, { ...place, body });

  const git = gitAgainst(cloud.origin);
  const folder = await git.clone(`ivo-marsh:${key}`, 'ivo-marsh/orchard');
  writeFileSync(join(folder, 'functions.php'), '<?php // Late.');
  await git.in(folder, 'add', '.');
  await git.in(folder, 'commit', '-qm', 'Late');
  // Packs all objects into one file and drops the loose ones, so the first `.pack` found below
  // holds everything that the push has to send.
  await git.in(folder, 'repack', '-adq');
  const head = (await git.in(folder, 'rev-parse', 'HEAD')).trim();
  const packs = join(folder, '.git/objects/pack');
  const pack = readFileSync(
    join(packs, readdirSync(packs).find((name) => name.endsWith('.pack')) ?? ''),
  );
  // One command of Git's push protocol: the old commit, where forty zeros mean that the branch is
  // new, then the new commit and the branch, and after the zero byte what the sender understands.
  // The line starts with its own length in four hex digits, counting those too: 111 characters and
  // 4 make 115, written 0073.
  const order = `${'0'.repeat(40)} ${head} refs/heads/main\0report-status`;
  const length = (order.length + 4).toString(16).padStart(4, '0');

  const push = async (meanwhile: () => Promise<unknown>) => {
    const answer = await fetch(`${cloud.origin}/github/ivo-marsh/orchard/git-receive-pack`, {
      method: 'POST',
      headers: {
        authorization: `Basic ${btoa(`ivo-marsh:${key}`)}`,
        'content-type': 'application/x-git-receive-pack-request',
      },
      body: Readable.from(
        (async function* () {
          // The command and the first 40 bytes of the pack go out while access still holds. The
          // pauses let the request arrive before the removal, and give the service time to notice
          // it before the rest follows.
          yield Buffer.concat([Buffer.from(`${length}${order}0000`), pack.subarray(0, 40)]);
          await pause(500);
          await meanwhile();
          await pause(3000);
          yield pack.subarray(40);
        })(),
      ),
      duplex: 'half',
    } as unknown as RequestInit).catch(() => undefined);
    // The service may cut the connection, so a failed request or answer isn't an error here.
    // Reading to the end waits for the push to finish; the revision stored afterwards tells what
    // really happened.
    await answer?.text().catch(() => '');
    return (await owner.ask(websiteSourceRequests.seedState, place)).revision;
  };
  const leave = () => owner.ask(teamRequests.removeMember, { org: place.org, user: ivo.user.id });
  expect(await push(leave)).toBeNull();
  await cloud.database
    .insertInto('members')
    .values({ workspace_id: place.org, user_id: ivo.user.id, role: 'admin' })
    .execute();
  // The same bytes and pauses without a removal do arrive. This proves that the null above came
  // from the removal and not from a malformed push.
  expect(await push(async () => {})).toBe(head);

  // Whoever reads slowly gets no more of it, either.
  writeFileSync(join(folder, 'video'), randomBytes(24_000_000));
  await git.in(folder, 'add', '.');
  await git.in(folder, 'commit', '-qm', 'Large');
  await git.in(folder, 'push', '-q');
  const large = (await git.in(folder, 'rev-parse', 'HEAD')).trim();
  const read = async (meanwhile: () => Promise<unknown>) => {
    const code = `${cloud.origin}/api/workspaces/${place.org}/sites/${place.site}/repository/git`;
    // `fetch` answers as soon as the headers are there, so most of the content is still on its way
    // during the pause. The lengths in the request count themselves: 4 + 5 + 40 + 1 is 50, hex
    // 0032, and `done` with its newline makes 0009.
    const answer = await fetch(`${code}/git-upload-pack`, {
      method: 'POST',
      headers: { cookie: ivo.cookie, 'content-type': 'application/x-git-upload-pack-request' },
      body: `0032want ${large}\n00000009done\n`,
    });
    await meanwhile();
    await pause(3000);
    return (await answer.arrayBuffer()).byteLength;
  };
  // The undisturbed read comes first, because `leave` takes the access away for good. Random
  // content keeps the pack above 24,000,000 bytes, too much to have been sent in full before the
  // removal.
  expect(await read(async () => {})).toBeGreaterThan(24_000_000);
  await expect(read(leave)).rejects.toThrow();
});

test('nobody has colleagues write into code that they may only read themselves', async () => {
  const owner = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const site = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Orchard Lane')
    .executeTakeFirstOrThrow();
  const place = { org: site.workspace_id, site: site.id };
  const kim = await cloud.editorOf(place, 'kim@example.com');
  await (await connect(kim)).allow('kim-lee');
  const { repository: replaces } = await owner.ask(websiteSourceRequests.binding, place);
  const body = { repository: 'robin-vale/harbor-bakery', ...(replaces && { replaces }) };
  const bakery = { owner: 'robin-vale', name: 'harbor-bakery' };
  // Sets the share and then tries to bind the repository. The later calls use it for the share
  // alone and ignore the answer.
  const choose = async (access: 'read' | 'write') => {
    await cloud.database
      .insertInto('github_collaborators')
      .values({ ...bakery, login: 'kim-lee', access, user_id: kim.user.id })
      .onConflict((known) => known.columns(['owner', 'name', 'login']).doUpdateSet({ access }))
      .execute();
    return kim.send(websiteSourceRequests.bind, { ...place, body });
  };
  const refused = { status: 403, error: 'Ask the repository administrator for write access.' };
  expect(await choose('read')).toMatchObject(refused);
  expect(await choose('write')).toMatchObject({ status: 200 });

  // Another website may live by a branch of the same repository.
  const { staging, revision } = await kim.ask(websiteSourceRequests.branches, place);
  // The revision is read once and used for both attempts, so the refused one must not have raised
  // it.
  const branches = { staging, production: 'another-website', revision };
  const nameBranches = () =>
    kim.send(websiteSourceRequests.saveBranches, { ...place, body: branches });
  await choose('read');
  expect(await nameBranches()).toMatchObject(refused);
  await choose('write');
  expect(await nameBranches()).toMatchObject({ status: 200 });
});

function gitAgainst(origin: string) {
  const run = promisify(execFile);
  // The empty helper clears any that are configured, so no stored password can make a clone
  // succeed that should fail. Name and address are needed for commits, as the global settings are
  // switched off.
  const who = ['user.name=Tester', 'user.email=tester@example.com', 'credential.helper='];
  // Without a terminal prompt Git fails at once when credentials are refused, where it would
  // otherwise wait for someone to type them.
  const env = { PATH: process.env.PATH, GIT_TERMINAL_PROMPT: '0', GIT_CONFIG_GLOBAL: '/dev/null' };
  const git = async (args: string[]) =>
    (await run('git', [...who.flatMap((setting) => ['-c', setting]), ...args], { env })).stdout;
  return {
    in: (folder: string, ...args: string[]) => git(['-C', folder, ...args]),
    async clone(account: string, repository: string) {
      const folder = mkdtempSync(join(tmpdir(), 'clone-'));
      const address = `${origin.replace('://', `://${account}@`)}/github/${repository}`;
      await git(['clone', '-q', address, folder]);
      return folder;
    },
  };
}
