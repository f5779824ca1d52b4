/*
 * Drives the Study requests as signed-in people against a test cloud that is started once, while
 * `beforeEach` makes a new workspace and website for each test. `reply()` stands for one agent
 * run: it opens a chat and an access, prepares the Study, and hands back helpers that write
 * documents and record them with the receipt last read. The tests chain such replies, since a
 * first Study records Basic and Full in different runs, and then look at the result through
 * `progress()`.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  chatRequests,
  documentRequests,
  studyRequests,
  websiteAccessRequests,
  websiteRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { anyReply, type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';

let cloud: TestCloud;
let ana: Person;
let place: { org: string; site: string };

beforeAll(async () => {
  cloud = await startTestCloud();
  ana = await cloud.person('ana@example.com');
});
afterAll(() => cloud.close());
beforeEach(async () => {
  const { id: org } = await ana.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const of = { workspace_id: org, name: 'Bakery' };
  const hosting = await cloud.database
    .insertInto('hostings')
    .values({ ...of, provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const site = await cloud.database
    .insertInto('websites')
    .values({ ...of, hosting_id: hosting.id, url: 'https://bakery.example' })
    .returning('id')
    .executeTakeFirstOrThrow();
  place = { org, site: site.id };
});

const documents = () => ana.ask(documentRequests.list, place);
const progress = () => ana.ask(studyRequests.progress, place);

/** One reply of a Study, which writes as an agent does and records what it wrote. */
async function reply() {
  const { id: chat } = await ana.ask(chatRequests.create, {
    org: place.org,
    body: { title: 'Study website', siteId: place.site },
  });
  // The id of this access is the `runId` that the Study remembers. A second `reply()` gets another
  // one, which lets it go on where the run that recorded Basic has to stop.
  const { id: runId } = await ana.ask(websiteAccessRequests.open, {
    org: place.org,
    chat,
    body: anyReply(),
  });
  const read = (update = false) =>
    ana.ask(studyRequests.prepare, { ...place, body: { update, runId } });
  // Both change with each later read, because the server then issues a new receipt and refuses
  // records that carry the old one.
  let { receipt, documents: targets } = await read();
  const write = async (path: string, content: string) => {
    // The revision is looked up for each save, so the same document can be written several times,
    // by this reply or by another.
    const known = (await documents()).find((document) => document.path === path);
    if (!known) throw new Error(`There is no ${path}.`);
    const { id, revision, title } = known;
    await ana.ask(documentRequests.save, {
      ...place,
      body: { id, path, title, revision, content },
    });
    return { path, hash: hashOf(content) };
  };
  // `reviewed` follows the depth, as a Full record without it is refused. `send` gives back status
  // and error, so that refusals can be compared.
  const record = (written: { path: string; hash: string }[], depth: 'basic' | 'full') =>
    ana.send(studyRequests.record, {
      ...place,
      body: { receipt, runId, depth, documents: written, reviewed: depth === 'full' },
    });
  // The shorthand copies `targets` as it is now. A later `read` replaces the list that `basic` and
  // `full` go through, but not this property.
  return {
    targets,
    write,
    record,
    async read(update?: boolean) {
      // Calls the outer `read`, not itself: the name of a method is not in scope inside its body.
      const next = await read(update);
      ({ receipt, documents: targets } = next);
      return next;
    },
    async basic() {
      const written = [];
      for (const { path } of targets) written.push(await write(path, `# ${path}\n\nSeen.`));
      return record(written, 'basic');
    },
    async full(text = 'Deep.') {
      // Ten targets make ten records with the same receipt, which a record leaves unchanged.
      for (const { path } of targets)
        expect(await record([await write(path, `# ${path}\n\n${text}`)], 'full')).toMatchObject({
          status: 200,
        });
    },
  };
}

test('a Study covers the ten documents, first all of them and then one after another', async () => {
  expect((await progress()).coverage).toBeNull();
  const { targets, basic } = await reply();
  expect(targets).toHaveLength(10);
  expect(targets.map(({ path }) => path)).toContain('docs/03-theme-architecture.md');
  expect((await basic()).status).toBe(200);
  expect(await progress()).toMatchObject({
    site: { study_method: 'native-study-basic', study_revision: expect.any(String) },
    coverage: { phase: 'full' },
  });
  // A new reply is needed here, as the one that recorded Basic would be refused Full.
  await (await reply()).full();
  const { coverage } = await progress();
  expect([coverage?.phase, coverage?.documents.every(({ level }) => level === 100)]).toEqual([
    'complete',
    true,
  ]);
});

test('what the context does not hold is refused by its name, and the coverage stays', async () => {
  const { targets, write, record } = await reply();
  const templates = new Map((await documents()).map((one) => [one.path, one.content_hash]));
  const unwritten = targets.map(({ path }) => ({ path, hash: templates.get(path) ?? '' }));
  // Sent before anything is written: the hashes match what is saved, so the refusal comes from
  // `customized` alone.
  const template = await record(unwritten, 'basic');
  const written = [];
  // Nine of ten are written. The first answer below therefore lacks a path, and the second names a
  // hash that differs from the saved one.
  for (const { path } of targets.slice(1)) written.push(await write(path, 'Seen.'));
  const [first = { path: '' }] = targets;
  const answers = [
    await record(written, 'basic'),
    await record([...written, { path: first.path, hash: hashOf('Never saved') }], 'basic'),
    template,
    await record(written.slice(0, 1), 'full'),
  ];
  expect(answers).toMatchObject([
    { status: 409, error: expect.stringContaining(`missing: ${first.path}.`) },
    { status: 409, error: expect.stringMatching(`^Saved otherwise .*: ${first.path}.$`) },
    {
      status: 409,
      error: `Still the template’s. Write down what you have seen, and what stays unknown: ${targets.map(({ path }) => path).join(', ')}.`,
    },
    { status: 409, error: expect.stringContaining('Basic') },
  ]);
  // Each refusal is thrown before the Study is saved, so no level has risen.
  expect((await progress()).coverage?.documents.every(({ level }) => level === 0)).toBe(true);
});

test('the reply that recorded the first Basic leaves the checks and Full to the next one', async () => {
  const first = await reply();
  await first.basic();
  // Reading again does not end the wait: `basic_run_id` still names this run, so the Full record
  // below is refused although its receipt is current.
  expect((await first.read()).next).toContain('End your reply here');
  const [{ path } = { path: '' }] = first.targets;
  expect(await first.record([await first.write(path, 'Deep.')], 'full')).toMatchObject({
    status: 409,
  });
  await (await reply()).full();
  expect((await progress()).coverage?.phase).toBe('complete');
});

test('a later update goes through all documents again, also those that people have moved', async () => {
  await (await reply()).basic();
  // The helpers use no `this`, so they can be taken out of the object.
  const { full, read, write, record } = await reply();
  await full();
  const known = (await documents()).find(({ path }) => path === 'design.md');
  const moved = 'brand/our-design.md';
  await ana.ask(documentRequests.save, {
    ...place,
    body: { ...pick(known), path: moved, content: 'By hand.' },
  });
  // The complete Study turns into an update: the phase goes back to `full` and the `updated` flags
  // are cleared, while the levels stay.
  const update = await read(true);
  expect(update).toMatchObject({
    purpose: 'update',
    phase: 'full',
    next: expect.stringContaining(`Compare ${update.documents[0]?.path} with`),
  });
  expect(update.documents.map(({ path }) => path)).toContain(moved);
  await record([await write(moved, 'By hand. And checked.')], 'full');
  expect((await progress()).coverage).toMatchObject({ purpose: 'update', cursor: 1 });
});

test('a website that was studied by an earlier method begins a whole Study when it is updated', async () => {
  // A method that does not begin with `native-study-` lets an update through although no Study has
  // been completed.
  await cloud.database
    .updateTable('websites')
    .set({ study_method: 'site-investigation-v1' })
    .where('id', '=', place.site)
    .execute();
  const { basic, full, read } = await reply();
  expect(await read(true)).toMatchObject({ purpose: 'study', phase: 'basic' });
  // The record sets `study_method` to `native-study-basic`. As this Study does not wait for
  // checks, the same reply may go on with Full.
  await basic();
  expect(await read(true)).toMatchObject({ purpose: 'study', phase: 'full' });
  // `reply()` prepares the Study by itself and so replaces the receipt. That is why the first
  // reply reads once more before `full()`.
  const another = await reply();
  await expect(another.read(true)).rejects.toThrow('Finish this website’s Study');
  await read(true);
  await full();
  // This run already stands in `update_run_id`, so the Study stays complete when it is read again.
  // The other run has a different id and begins an update.
  expect(await read(true)).toMatchObject({ purpose: 'study', phase: 'complete' });
  expect(await another.read(true)).toMatchObject({ purpose: 'update', phase: 'full' });
});

test('a colleague reads whose Study runs, and starts no second one beside it', async () => {
  const mia = await cloud.person('mia@example.com');
  const member = { workspace_id: place.org, user_id: mia.user.id, role: 'admin', all_sites: true };
  await cloud.database
    .insertInto('members')
    .values(member as never)
    .execute();
  await reply();
  const seen = async (person: Person) =>
    (await person.ask(studyRequests.progress, place)).studiedBy;
  expect([await seen(ana), await seen(mia)]).toEqual([undefined, 'ana']);
  const body = { title: 'Study website', siteId: place.site };
  const { id: chat } = await mia.ask(chatRequests.create, { org: place.org, body });
  const { id: runId } = await mia.ask(websiteAccessRequests.open, {
    org: place.org,
    chat,
    body: anyReply(),
  });
  const begin = () => mia.send(studyRequests.prepare, { ...place, body: { update: false, runId } });
  expect(await begin()).toMatchObject({ status: 409, error: expect.stringContaining('ana is') });
  // Without this run `studentOf` finds nobody, which frees the Study for mia.
  await cloud.database.deleteFrom('project_runs').where('user_id', '=', ana.user.id).execute();
  expect(await seen(mia)).toBeUndefined();
  expect(await begin()).toMatchObject({ status: 200 });
});

test('on another server the website is studied anew, and what people wrote stays', async () => {
  const { database } = cloud;
  const servers = await Promise.all(
    ['old', 'new'].map(async (name) => {
      const hosting = await database
        .insertInto('hostings')
        .values({ workspace_id: place.org, name, provider: 'manual' })
        .returning('id')
        .executeTakeFirstOrThrow();
      const server = await database
        .insertInto('hosting_servers')
        .values({ hosting_id: hosting.id, name, status: 'verified' })
        .returning('id')
        .executeTakeFirstOrThrow();
      return server.id;
    }),
  );
  const [server_id = '', serverId = ''] = servers;
  await database
    .insertInto('site_environments')
    .values({ site_id: place.site, server_id, environment: 'production' })
    .execute();
  const before = new Map((await documents()).map(({ path, content }) => [path, content]));
  const { basic, write } = await reply();
  await basic();
  // Saved after the record, so its content no longer matches the hash in the Study, unlike that of
  // the other documents.
  await write('design.md', 'Ours, by hand.');
  await ana.ask(websiteRequests.setEnvironment, {
    ...place,
    body: { serverId, environment: 'production', expectedRevision: 1 },
  });
  expect(await progress()).toMatchObject({ coverage: null, site: { study_method: null } });
  // The other documents are back at the contents noted in `before`, although `basic` had
  // overwritten them.
  for (const { path, content, customized } of await documents())
    expect([path, content, customized]).toEqual(
      path === 'design.md' ? [path, 'Ours, by hand.', true] : [path, before.get(path), false],
    );
});

/**
 * Keeps what a save needs beside path and content. The `undefined` of a `find` without result ends
 * the test here, with a message of its own.
 */
function pick(document: { id: string; title: string; revision: number } | undefined) {
  if (!document) throw new Error('There is no such document.');
  const { id, title, revision } = document;
  return { id, title, revision };
}
