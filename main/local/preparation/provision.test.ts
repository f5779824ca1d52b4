/*
 * Runs `provisionLocalWordPress` against a throwaway home folder and a small HTTP server that
 * answers in place of the Local app. A test sets `sites`, `job` and `breaksOff` to decide what
 * Local says, and reads `asked` to see which sites were requested of it. The sites are also real
 * folders under `home`, so the listing and the disk can be made to agree or to differ. All of this
 * state is made anew before each test, and within a test the order of the calls matters, as each
 * call goes by the records that the earlier ones left.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { LOCAL_QUERIES, type LocalPreparationRequest, type LocalSite } from '../app/index.ts';
import { provisionLocalWordPress } from './index.ts';
import { filesIn } from './test-copy.ts';

const PREFIX = 'harbor-bakery-example-trellane-';
/**
 * `copyName('a')` is the prefix followed by twelve times "a". The digit has to be a hexadecimal
 * one to give the shape that the first test expects of generated names, `[0-9a-f]{12}`.
 */
const copyName = (digit: string) => PREFIX + digit.repeat(12);

let home: string;
let sites: LocalSite[];
/**
 * What Local says of its creation job. Null plays a Local that has forgotten the job, which the
 * code reads as finished and then checks against the listing.
 */
let job: { id: string; status: string } | null;
let asked: Record<string, unknown>[];
let breaksOff: boolean;
let closing: (() => void)[];

/** Answers as the Local app does, whose sites the test makes. */
beforeEach(async () => {
  // The code compares folders with their own `realpath`. Where the temporary folder is itself
  // reached through a link, an unresolved home would fail every such comparison.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  sites = [];
  job = null;
  asked = [];
  breaksOff = false;
  const server = createServer(async (request, answer) => {
    const { query, variables } = JSON.parse(await text(request));
    // Only `addSite` changes anything. Every query gets the same answer with all three fields, and
    // each caller's schema picks out the one it needs.
    if (query === LOCAL_QUERIES.addSite) {
      asked.push(variables.input);
      // The request is counted before the connection breaks, but no job is set or answered. That
      // leaves an intent on record without a job file beside it.
      if (breaksOff) return void request.socket.destroy();
      job = { id: 'j1', status: 'working' };
    }
    answer.end(JSON.stringify({ data: { sites, job, addSite: job } }));
  }).listen(0, '127.0.0.1');
  // Port 0 has the system choose a free port, so the number exists only once the server listens.
  // It has to be known before the connection file is written.
  await once(server, 'listening');
  closing = [() => server.close()];
  const { port } = server.address() as AddressInfo;
  write(
    'Library/Application Support/Local/graphql-connection-info.json',
    JSON.stringify({ port, authToken: 'word' }),
  );
});
afterEach(() => {
  for (const close of closing) close();
  rmSync(home, { recursive: true });
});

function write(path: string, content = '') {
  const file = join(home, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}

/** A site of the Local app, with a WordPress in it. */
function makeSite(name: string, marker?: string, folder = 'Local Sites') {
  // The two WordPress files are the ones that `checkWordPress` looks for. The path is listed with
  // a leading `~/`, so that it has to be resolved against the home before it equals a target's
  // absolute path.
  const path = `${folder}/${name}`;
  write(`${path}/app/public/index.php`);
  write(`${path}/app/public/wp-includes/version.php`);
  if (marker) write(`${path}/brightfen-site.json`, marker);
  const domain = `${name}.local`;
  const url = `http://${domain}`;
  // Ids follow the order of creation, so the first site of a test is `id-0`. A halted site counts
  // as finished, yet has no runtime to work with.
  sites.push({ id: `id-${sites.length}`, name, domain, path: `~/${path}`, url, status: 'halted' });
}
/**
 * The requests below are for website `w1`, so a marker with `w1` makes a copy the website's own,
 * and `w2` makes it another's.
 */
const marked = (websiteId: string) => JSON.stringify({ websiteId });

/**
 * Asks as setup `s1` of one person unless `changes` says otherwise; they are spread last, so `{
 * setupId: 's2' }` plays a second setup of the same website.
 */
const provision = (
  action: LocalPreparationRequest['action'],
  changes: Partial<LocalPreparationRequest> = {},
  admit = async () => {},
  stopRuntime = async () => {},
) =>
  provisionLocalWordPress(
    { home, resources: home, sandboxLauncher: '', stopRuntime },
    {
      root: join(home, 'records'),
      userId: 'ann',
      orgId: 'org',
      setupId: 's1',
      website: { id: 'w1', url: 'https://www.harbor-bakery.example/' },
      action,
      ...changes,
    },
    { signal: new AbortController().signal, admit },
  );

test('a new site is asked for once, whichever setup asks and however often', async () => {
  expect((await provision('status')).state).toBe('not-created');
  // Asking for the status must leave nothing behind: the answer comes before anything is reserved
  // or written.
  expect(Object.keys(await filesIn(home)).some((path) => path.startsWith('records'))).toBe(false);

  const { state, destination } = await provision('create');
  expect(state).toBe('pending');
  expect(destination?.name).toMatch(new RegExp(`^${PREFIX}[0-9a-f]{12}$`));
  expect(asked).toMatchObject([{ ...destination, environment: 'preferred', goToSite: false }]);
  expect((await provision('create')).note).toMatch(/^Local is still preparing the blank site/);
  // Local finishes: the site appears in the listing and its job is forgotten.
  makeSite(destination?.name ?? '');
  job = null;
  // The second setup gets the first one's site, since the saved allocation is found for it too.
  const made = await provision('create', { setupId: 's2' });
  expect(made).toMatchObject({
    state: 'created',
    destination,
    site: { id: 'id-0', path: destination?.path, url: `http://${destination?.domain}/` },
  });
  expect((await provision('environment')).note).toMatch(/^Start only this separate blank site/);
  expect(asked).toHaveLength(1);
  // The password goes to Local in the request and must not turn up in the records.
  const password = String(asked[0]?.wpAdminPassword);
  expect(JSON.stringify(await filesIn(join(home, 'records')))).not.toContain(password);
});

test('the person is asked which of the earlier copies is used', async () => {
  // The first is a copy without a marker, the second is marked for another website and so stays
  // out of the question, and the third merely resembles the website by its name.
  makeSite(copyName('a'));
  makeSite(copyName('b'), marked('w2'));
  makeSite('harbor-bakery');
  // Even "new" is refused while no question has been put, because `asked.json` is not there yet.
  const unasked = await provision('create', { localCopy: 'new' });
  expect(unasked.note).toMatch(/^Setup has not asked about this copy yet/);
  const { state, note } = await provision('create');
  expect(state).toBe('attention');
  expect(note).toContain(`${copyName('a')} (Local name "${copyName('a')}", created 20`);
  expect(note).toContain('not linked to this website); the local site "harbor-bakery", whose name');
  expect(note).not.toContain(copyName('b'));
  // By now the question is on record, but it offered only the first copy, so the other one's
  // folder is no valid answer.
  expect((await provision('create', { localCopy: copyName('b') })).note).toMatch(/^Setup has not/);

  const chosen = await provision('create', { localCopy: copyName('a') });
  expect(chosen).toMatchObject({ state: 'created', destination: { name: copyName('a') } });
  expect(chosen.note).toMatch(/is reused; no other copy was created/);
  expect((await provision('create', { setupId: 's2' })).destination?.name).toBe(copyName('a'));
  expect(asked).toEqual([]);
});

test('a copy that another profile has prepared is named, and a new one made', async () => {
  makeSite(copyName('a'), marked('w1'));
  // This folder is what makes the copy count as prepared. The home has no records of the website,
  // so the work can't be this profile's.
  write(`Local Sites/${copyName('a')}/app/trellane-prepared/index.php`);
  const { state, note } = await provision('create');
  expect(state).toBe('attention');
  expect(note).toContain('marked for this website, prepared by another app profile or account');
  expect((await provision('create', { localCopy: copyName('a') })).note).toMatch(
    /setup does not use it\. No copy was created/,
  );
  expect((await provision('create', { localCopy: 'new' })).state).toBe('pending');
  expect(asked).toHaveLength(1);
});

test('a setup has another site made once, also in the place of one that it uses', async () => {
  makeSite(copyName('a'), marked('w1'));
  const first = await provision('create');
  const another = () => provision('create', { localCopy: 'new' });
  // The site in use was not made by this setup, so "new" leads to a second one. From then on the
  // setup's own site answers the same request, and repeating it asks for nothing more.
  const { destination } = await another();
  expect(destination?.name).not.toBe(first.destination?.name);
  makeSite(destination?.name ?? '');
  expect((await another()).note).toMatch(/^Local is still preparing/);
  job = { id: 'j1', status: 'failed' };
  expect((await provision('status')).note).toMatch(/^Local could not finish creating/);
  // The failed job marks the site as lost, which lets the same call reserve a fresh name. That
  // makes two requests in all: the first new site and its replacement.
  const again = await another();
  expect(again.state).toBe('pending');
  makeSite(again.destination?.name ?? '');
  job = null;
  expect(await another()).toMatchObject({ state: 'created', destination: again.destination });
  expect(asked).toHaveLength(2);

  // The next setup is given up, and the one before it goes on.
  const later = await provision('create', { localCopy: 'new', setupId: 's2' });
  expect(later.destination).not.toEqual(again.destination);
  expect((await provision('status', { setupId: 's3' })).destination).toEqual(later.destination);
  job = null;
  // `s3` was given the latest allocation, while `s1` still gets back the site that was finished
  // for it.
  expect((await provision('status')).site?.path).toBe(again.destination?.path);
});

// Three ways to lose a site: its job failed, its job is forgotten and nothing is listed, or the
// connection broke before a job was recorded. The last two are both noticed through the listing,
// as neither gives a job status.
test.each([
  ['could not make', false, { id: 'j1', status: 'failed' }, /^Local could not finish creating/],
  ['knows nothing of any more', false, null, /^Local does not have the separate site/],
  ['was closed over', true, null, /^Local does not have the separate site/],
])(
  'a site that Local %s is asked for again, by this setup and the next',
  async (_, isClosed, end, note) => {
    // One full round: a site is requested, the job ends as the case says, and the status reports
    // the loss. The second round starts from that loss and so requests another site.
    const failed = async () => {
      breaksOff = isClosed;
      const { destination } = await provision('create');
      breaksOff = false;
      job = end;
      expect((await provision('status')).note).toMatch(note);
      return destination?.path;
    };
    const tried = [await failed(), await failed()];
    const create = () => provision('create', { setupId: 's2' });
    // Both calls share a queue. The first replaces the lost site, and the second finds that
    // request pending, so two failures and one success make three requests.
    const [made] = await Promise.all([create(), create()]);
    expect(made.state).toBe('pending');
    // A lost site's folder is not used again, so all three paths differ.
    expect(new Set([...tried, made.destination?.path]).size).toBe(3);
    expect(asked).toHaveLength(3);
  },
);

// In these cases the site may still exist, so it must not count as lost. A renamed one still has
// its address and folder, and a failed lookup proves nothing.
test.each([
  ['was renamed there', ([site]: LocalSite[]) => Object.assign(site ?? {}, { name: 'Bread' })],
  [
    'holds the website, though Local doesn’t list it',
    ([site]: LocalSite[]) => {
      // With the listing emptied, the prepared folder on disk is the one sign left that the site
      // is still there.
      write(`Local Sites/${site?.name}/app/trellane-prepared/index.php`);
      sites = [];
    },
  ],
  ['can’t be looked up', () => rmSync(join(home, 'Library'), { recursive: true })],
])('no other site is asked for where the first one %s', async (_, change) => {
  const { destination } = await provision('create');
  makeSite(destination?.name ?? '');
  job = null;
  change(sites);
  for (const setupId of ['s1', 's2'])
    expect(await provision('create', { setupId })).toMatchObject({
      state: 'attention',
      destination,
    });
  expect(asked).toHaveLength(1);
});

test('the one copy that says it is the website’s is used without a question', async () => {
  makeSite(copyName('a'), marked('w1'));
  makeSite('harbor-bakery');
  expect((await provision('create')).site?.id).toBe('id-0');
  // The marker is read again on every call, so a copy that was accepted earlier is refused once it
  // names another website.
  write(`Local Sites/${copyName('a')}/brightfen-site.json`, marked('w2'));
  expect((await provision('status')).note).toMatch(/now marked for another website/);
});

test.each([
  [
    'a copy whose marker can’t be read',
    () => makeSite(copyName('a'), '{'),
    'unreadable website marker. No copy was created',
  ],
  [
    'sites that lie elsewhere',
    () => symlinkSync(tmpdir(), join(home, 'Local Sites')),
    'The Local Sites folder is linked elsewhere.',
  ],
  [
    'a Local app that doesn’t run',
    () => rmSync(join(home, 'Library'), { recursive: true }),
    'Local preparation could not be verified. Open Local',
  ],
])('with %s no site is asked for', async (_, prepare, sentence) => {
  prepare();
  const { state, note } = await provision('create');
  expect([state, note]).toEqual(['attention', expect.stringContaining(sentence)]);
  expect(asked).toEqual([]);
});

test('a call that was cut off before Local was asked is made again', async () => {
  // Each pass lets one more check succeed before one throws, so the call is cut off a little later
  // every time. The home is kept between passes, and each goes on from what the last one left.
  for (let left = 1; !asked.length; left++) {
    let checks = left;
    const admit = async () => {
      if (!checks--) throw new Error('Gone.');
    };
    await provision('create', {}, admit).catch(() => {});
    // Ends the loop if the request is never reached.
    expect(left).toBeLessThan(10);
  }
  expect((await provision('status')).state).toBe('pending');
});

test('a step that is asked for again waits for the one that runs', async () => {
  makeSite(copyName('a'), marked('w1'));
  await provision('create');
  let running = 0;
  const seen: number[] = [];
  // `running` would reach 2 if the two steps overlapped. The status call inside has a queue of its
  // own; in the step's queue it would wait for the very step that waits for it.
  const stopRuntime = async () => {
    seen.push(++running);
    expect((await provision('status')).state).toBe('created');
    running--;
  };
  const source = { path: home, theme: 'bread' };
  const place = () => provision('place-source', { source }, undefined, stopRuntime);
  await Promise.all([place(), place()]);
  expect(seen).toEqual([1, 1]);
});

test('a full disk is told as what it is', async () => {
  const admit = async () => {
    // The first check passes because it lies before the `try` in `provision`, where an error would
    // reject the call instead of becoming a note.
    if (checked++) throw Object.assign(new Error('write'), { code: 'ENOSPC' });
  };
  let checked = 0;
  expect((await provision('create', {}, admit)).note).toMatch(/^There is not enough free space/);
});

test('a damaged allocation is left to the person', async () => {
  await provision('create');
  const records = join(home, 'records');
  for (const path of Object.keys(await filesIn(records)))
    if (path.startsWith('local-provision-bindings')) write(`records/${path}`, '{');
  // The exact match also shows that no destination is given: without a readable allocation there
  // is none to name.
  expect(await provision('create')).toEqual({
    provider: 'local',
    ready: false,
    state: 'attention',
    note: expect.stringMatching(/^The saved Local allocation could not be verified/),
  });
});
