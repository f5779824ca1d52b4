/*
 * Tries the remembered Figma links of one website from end to end, through requests to a running
 * test cloud. The tests share one person, workspace and website, and depend on their order: the
 * first counts on an empty list, and the later ones find the earlier links still there, below
 * their own newer ones. Rows are written straight into the database where a test needs a special
 * state, such as an old date or 300 links at once. The third test also replaces fetch, so that it
 * decides what Figma answers, and when.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  chatRequests,
  connectorRequests,
  documentRequests,
  type NewMessage,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { rememberDocument } from './figma-memory.ts';

/**
 * Filled once by beforeAll and shared by all the tests; nothing is reset between them.
 */
let cloud: TestCloud;
let person: Person;
let place: { org: string; site: string };
beforeAll(async () => {
  cloud = await startTestCloud();
  person = await cloud.person('robin@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const hosting = await cloud.database
    .insertInto('hostings')
    .values({ workspace_id: org, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const site = await cloud.database
    .insertInto('websites')
    .values({ workspace_id: org, hosting_id: hosting.id, name: 'A', url: 'https://a.example' })
    .returning('id')
    .executeTakeFirstOrThrow();
  place = { org, site: site.id };
});
// The question mark matters when the cloud failed to start: cloud is then still undefined, and
// closing it would hide the real error behind another one.
afterAll(() => cloud?.close());

const link = (key: string) => `https://www.figma.com/design/${key}`;
const page = () => person.ask(connectorRequests.references, place);
/**
 * The first page alone, newest first, so the expectations below check the order as well as the
 * keys.
 */
const keys = async () => (await page()).items.map(({ fileKey }) => fileKey);
const add = (key: string) =>
  person.ask(connectorRequests.addReference, { ...place, body: { link: link(key) } });

test('a design comes back with its notes when somebody shares or adds it again, not by a document', async () => {
  const { id: chat } = await person.ask(chatRequests.create, {
    org: place.org,
    body: { title: 'Home page', siteId: place.site },
  });
  // Each call gets a fresh id, so each is a new message; a caller can still override id and
  // status, as its fields are spread last.
  const save = (message: object) =>
    person.ask(chatRequests.saveMessage, {
      org: place.org,
      chat,
      body: { id: randomUUID(), status: 'complete', ...message } as NewMessage,
    });
  const say = (content: string) => save({ role: 'user', content, provider: null });
  await say(`As in ${link('first')}/Home, and ${link('second')}`);
  // A link that the assistant writes is not remembered: 'third' is missing from the list below.
  // Within one message the link named first stands on top.
  await save({ role: 'assistant', content: link('third'), provider: 'codex' });
  expect(await keys()).toEqual(['first', 'second']);

  const [reference] = (await page()).items;
  const one = { ...place, reference: reference?.id ?? '' };
  // Revision 1 is what a new reference has. Sending this same body twice must give revision 2 both
  // times, because the repeated requestId marks it as the same change and not a second one.
  const body = { revision: 1, requestId: randomUUID(), notes: 'Mind the footer' };
  const saved = { notes: 'Mind the footer', revision: 2 };
  expect(await person.ask(connectorRequests.saveReferenceNotes, { ...one, body })).toMatchObject(
    saved,
  );
  // The answer was lost on the way.
  expect(await person.ask(connectorRequests.saveReferenceNotes, { ...one, body })).toMatchObject(
    saved,
  );
  // With a new requestId it counts as another change, and its revision 1 is behind the stored 2,
  // so it is refused. The test uses send here because it needs the status and code of the refusal.
  expect(
    await person.send(connectorRequests.saveReferenceNotes, {
      ...one,
      body: { ...body, requestId: randomUUID() },
    }),
  ).toMatchObject({ status: 409, code: 'revision_conflict' });

  await person.ask(connectorRequests.removeReference, one);
  // The document names a removed design and a new one. Only 'fourth' appears: a document doesn't
  // bring back what somebody removed, although the mention is still recorded, as notesInDocument
  // shows further down.
  await rememberDocument(cloud.database, place.site, `${link('first')} and ${link('fourth')}`);
  expect(await keys()).toEqual(['fourth', 'second']);
  // Adding a link again also moves it to the top, even when the answer is 'existing'. The list
  // goes from fourth, second to second, fourth; then 'first' and 'fifth' are put above them in
  // turn.
  expect(await add('second')).toEqual({ result: 'existing' });
  expect(await add('first')).toEqual({ result: 'restored' });
  expect(await add('fifth')).toEqual({ result: 'added' });
  const { items } = await page();
  expect(items.map(({ fileKey }) => fileKey)).toEqual(['fifth', 'first', 'second', 'fourth']);
  expect(items[1]).toMatchObject({ notes: 'Mind the footer', notesInDocument: true });
  expect(
    await person.send(connectorRequests.addReference, { ...place, body: { link: 'a design' } }),
  ).toMatchObject({ status: 400, error: 'Paste a Figma design file or frame link.' });

  // One message may leave 20 links at most. With the four already there the total is 24, while the
  // capture still tells that 25 were found.
  await say(Array.from({ length: 25 }, (_, index) => link(`many${index}`)).join(' '));
  expect(await page()).toMatchObject({ total: 24, capture: { found: 25, kept: 20 } });
});

test('designs follow their conversation to a website, and know whether its documents still speak of them', async () => {
  // Looks through the first page only, which is enough while the list has fewer than 50 links.
  const shown = async (key: string) => (await page()).items.find(({ fileKey }) => fileKey === key);
  const { org, site } = place;
  // Without a website the conversation has nowhere to remember its links, so 'idea' must stay out
  // of the list until bindSite.
  const chat = (
    await person.ask(chatRequests.create, { org, body: { title: 'Ideas', siteId: null } })
  ).id;
  const message = { id: randomUUID(), role: 'user', provider: null, status: 'complete' } as const;
  const said = { ...message, content: `Like ${link('idea')}` };
  await person.ask(chatRequests.saveMessage, { org, chat, body: said });
  expect(await shown('idea')).toBeUndefined();
  // A date that differs clearly from now proves that binding takes over the moment of the message,
  // and not the moment of the binding, for the link and for the capture.
  const at = new Date('2026-03-04T05:06:07Z');
  const wasSaid = cloud.database.updateTable('messages').set({ created_at: at });
  await wasSaid.where('id', '=', message.id).execute();
  await person.ask(chatRequests.bindSite, { org, chat, body: { siteId: site } });
  expect(await shown('idea')).toMatchObject({ source: 'chat', firstSeenAt: at.toISOString() });
  expect(await page()).toMatchObject({ capture: { at: at.toISOString() } });

  const write = (content: string, known: { id?: string; revision?: number } = {}) =>
    person.ask(documentRequests.save, {
      ...place,
      body: { path: 'docs/look.md', title: 'Look', content, ...known },
    });
  // The second save needs the id and revision of the first, so that it changes the same document.
  // Dropping 'idea' from the text keeps the reference and clears its notesInDocument.
  const { id, revision } = await write(`${link('idea')} and ${link('plan')}`);
  expect(await shown('idea')).toMatchObject({ notesInDocument: true });
  await write(link('plan'), { id, revision });
  expect(await shown('idea')).toMatchObject({ notesInDocument: false });
  expect(await shown('plan')).toMatchObject({ notesInDocument: true });

  // The account could not open it then; whoever adds it again may have changed that.
  await cloud.database
    .updateTable('figma_references')
    .set({ verification: 'unavailable' })
    .where('file_key', '=', 'idea')
    .execute();
  await add('idea');
  expect(await shown('idea')).toMatchObject({ verification: 'unverified' });
});

test('the account that a website uses now says what it can open, not the one before', async () => {
  for (const key of ['board', 'home']) await add(key);
  let isFormerAsked = false;
  let answerFormer = () => {};
  // Holds back the answer to the former account until answerFormer is called, so that it arrives
  // after the present account has been judged.
  const formerAnswers = new Promise<void>((resolve) => {
    answerFormer = resolve;
  });
  // Taken before the stub replaces it, as requests to other hosts must still go through.
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', async (address: string | URL, request?: RequestInit) => {
    const { hostname, pathname } = new URL(address);
    if (hostname !== 'api.figma.com') return fetch(address, request);
    if (new Headers(request?.headers).get('Authorization') === 'Bearer former') {
      isFormerAsked = true;
      await formerAnswers;
      return new Response(null, { status: 404 });
    }
    if (pathname.endsWith('/nodes')) {
      const document = { type: 'TEXT', name: 'Our new prices' };
      return Response.json({ nodes: { '1:2': { document } } });
    }
    // Figma's refusal of a board's file type has to end as 'unavailable'; the other files answer
    // with a name, which becomes the title.
    return pathname.includes('/board/')
      ? Response.json({ err: 'File type not supported by this endpoint' }, { status: 400 })
      : Response.json({ file: { name: 'Home page' } });
  });
  // The access itself serves as the token, which lets the stub tell the accounts apart by their
  // Authorization header. It ends an hour from now, well after the test. The revision is that of
  // the website's settings: 0 before the first choice, 1 after it.
  const use = async (access: string, revision: number) => {
    const { id: accountId } = await cloud.database
      .insertInto('connector_accounts')
      .values({
        workspace_id: place.org,
        provider: 'figma',
        subject: access,
        label: access,
        tokens: cloud.secrets.seal(JSON.stringify({ access, endsAt: Date.now() + 3_600_000 })),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    const change = { accountId, resourceId: null, notes: '', requestId: randomUUID(), revision };
    await person.ask(connectorRequests.saveSettings, {
      ...place,
      provider: 'figma',
      body: change,
    });
  };
  await use('former', 0);
  // The check must already be waiting for Figma before the account changes; otherwise the former
  // account might not be asked at all, and the test would prove nothing.
  await expect.poll(() => isFormerAsked).toBe(true);
  await use('present', 1);
  const shown = async () => (await page()).items.slice(0, 2);
  const judged = [
    { fileKey: 'home', title: 'Home page', verification: 'verified' },
    { fileKey: 'board', verification: 'unavailable' },
  ];
  await expect.poll(shown).toMatchObject(judged);
  answerFormer();
  // Waits until no background work is left, so the late 404 has been dealt with by the time the
  // list is read again. It must not have overturned the present account's verdict.
  const running = () => cloud.database.selectFrom('running_work').select('key').execute();
  await expect.poll(running).toEqual([]);
  expect(await shown()).toMatchObject(judged);
  // Whoever knows the link reads nothing of the design by that.
  await add('prices?node-id=1-2');
  const text = { fileKey: 'prices', title: '', verification: 'verified' };
  await expect.poll(shown).toMatchObject([text, {}]);
  // Nobody asks Figma any more.
  await cloud.database.deleteFrom('connector_accounts').execute();
});

test('a long list comes in pages, and agents hear of the newest in a form that they can read', async () => {
  await cloud.database
    .insertInto('figma_references')
    .values(
      Array.from({ length: 300 }, (_, index) => ({
        site_id: place.site,
        file_key: 'big',
        node_id: `1:${index}`,
        source: 'added' as const,
        notes: 'n'.repeat(4000),
      })),
    )
    .execute();
  // Follows next until it is null. A gap between two pages would leave the set smaller than the
  // total.
  const seen = new Set<string>();
  let { items, next, total } = await page();
  for (;;) {
    for (const { id } of items) seen.add(id);
    if (!next) break;
    const input = { ...place, reference: next };
    ({ items, next } = await person.ask(connectorRequests.referencesAfter, input));
  }
  expect(seen.size).toBe(total);
  const { figmaReferences } = await person.ask(connectorRequests.ofWebsite, place);
  expect(figmaReferences).toMatchObject({ total, more: true });
  expect(figmaReferences?.references).toHaveLength(200);
  // The newest row is the last one inserted, node 1:299, which an address writes as 1-299. Its
  // 4000 characters of notes are cut to 600 and an ellipsis.
  expect(figmaReferences?.references[0]).toMatchObject({
    url: `${link('big')}?node-id=1-299`,
    notes: `${'n'.repeat(600)}…`,
  });
});

test('people who share the same designs at the same moment don’t fail each other', async () => {
  const { id: chat } = await person.ask(chatRequests.create, {
    org: place.org,
    body: { title: 'Both', siteId: place.site },
  });
  const shared = Array.from({ length: 15 }, (_, number) => link(`both${number}`));
  const say = (content: string) => {
    const body: NewMessage = {
      id: randomUUID(),
      status: 'complete',
      role: 'user',
      content,
      images: [],
      provider: null,
    };
    return person.send(chatRequests.saveMessage, { org: place.org, chat, body });
  };
  // Sixty messages at once, half of them with the links in reverse. Saves that locked the same
  // rows in opposite orders could block each other, and the database would then fail one of them.
  // Fifteen links stay below the limit of 20, so all of them are written each time.
  const answers = await Promise.all(
    Array.from({ length: 60 }, (_, number) =>
      say((number % 2 ? shared : shared.toReversed()).join(' ')),
    ),
  );
  expect(answers.filter(({ status }) => status !== 200)).toEqual([]);
});
