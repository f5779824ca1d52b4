/*
 * Runs the browser sign-in from end to end against a local HTTP server that plays the cloud. The
 * tests get their app from start(), which joins storage, sign-in client, account and identity
 * around a fake browser and fake secrets. A sign-in goes in order: auth('begin') opens a page,
 * browserLink turns that page into a link and sets challenge, client.complete exchanges the link
 * for a cookie, and auth('status') asks whose cookie it is. Tests steer the server through
 * challenge, sessionAnswer and signOutStatus, and read what reached it from received.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { desktopSignIn, SIGN_IN_PATHS, signInCallback } from '../../../shared/cloud/index.ts';
import { letGoAtSignOut, recordingServices } from '../../test-services.ts';
import { createAccount } from '../session/index.ts';
import { createAuthStorage } from './auth-storage.ts';
import { createIdentity } from './identity.ts';
import { createSignInClient } from './sign-in-client.ts';

const person = { id: randomUUID(), email: 'a@example.org', name: 'Ada' };
const code = 'c'.repeat(43);

/** The challenge that belongs to `code`; whoever shows its verifier is signed in. */
let challenge: string;
/**
 * Gets the raw response, so a case can also cut the connection, or change the storage before it
 * answers.
 */
let sessionAnswer: (response: ServerResponse) => void;
let signOutStatus: number;
let received: string[];
const server = createServer(async (request, response) => {
  let text = '';
  for await (const part of request) text += part;
  // Noted after the body is read and before the answer goes out, so a test that has its answer
  // finds the request here. Without a cookie header the entry ends in "undefined".
  received.push(`${request.url} ${request.headers.cookie}`);
  if (request.url === SIGN_IN_PATHS.session) return sessionAnswer(response);
  if (request.url === SIGN_IN_PATHS.signOut) return response.writeHead(signOutStatus).end('{}');
  // Whatever asks for neither the session nor the sign-out is taken for the exchange of a code.
  const { code_verifier } = JSON.parse(text);
  // The S256 check of PKCE: the hash of the verifier must equal the challenge that the page
  // carried. A test that changes challenge gets its code refused with 400.
  const known = createHash('sha256').update(code_verifier).digest('base64url') === challenge;
  // The cookies come with a refusal too, so an empty cookie after a 400 shows that the client
  // takes none from it. The second one is expired on arrival and must not be kept: only
  // "session=one%3D" may stay, still percent-encoded.
  response.writeHead(known ? 200 : 400, {
    'set-cookie': ['session=one%3D; Path=/; HttpOnly', 'cached=; Max-Age=0'],
  });
  response.end('{}');
});
let apiOrigin: string;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  apiOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // Connections that are kept alive would hold up the close.
  server.closeAllConnections();
  server.close();
});
// The challenge is not reset here, since browserLink sets it before a link is exchanged.
beforeEach(() => {
  received = [];
  signOutStatus = 200;
  sessionAnswer = (response) => response.end(JSON.stringify({ user: person }));
});

/**
 * One run of the app. Two calls with the same file act as two starts on the same disk, each with
 * its own memory.
 */
function start(file?: string) {
  const pages: URL[] = [];
  const onSignedIn = vi.fn();
  const onFailed = vi.fn();
  const onRefused = vi.fn();
  const mayEnd = vi.fn(async () => true);
  // An object, so that a test can change the answer after the start: turned reads it at each call.
  const system = { refuses: false };
  const storage = createAuthStorage(file);
  // Reversing undoes itself, so one function both seals and opens, and sealed text still differs
  // from the clear one: "session=one%3D" is stored as "D3%eno=noisses".
  const turned = (text: string) => {
    if (system.refuses) throw new Error('Encryption is not available.');
    return [...text].reverse().join('');
  };
  const client = createSignInClient({
    apiOrigin,
    storage,
    secrets: { seal: turned, open: turned },
    openBrowser: async (address) => void pages.push(new URL(address)),
    // The client and the identity need each other. The arrow looks identity up only when it is
    // called, after the line below has created it.
    makeWay: (personId) => identity.makeWay(personId),
    onSignedIn,
    onFailed,
    onRefused,
  });
  const state = {
    repositoryUser: undefined as string | undefined,
    signingOut: false,
    registrationHandoff: undefined as string | undefined,
    runs: new Map<string, { cancel(): void; settled: Promise<void> }>(),
  };
  const { services, calls } = recordingServices();
  const account = createAccount({ origin: apiOrigin, callWith: () => async () => ({}) });
  const identity = createIdentity({
    ...{ state, account, client, storage, services, mayEnd },
    lookAgain() {},
  });

  /** What the browser does with the page that the app has opened: the link that the signed-in page opens. */
  const browserLink = (page = pages.at(-1), personId: string = person.id) => {
    const query = desktopSignIn.parse(Object.fromEntries(page?.searchParams ?? []));
    // There is one challenge for the whole server, so only the page that was turned into a link
    // last can be exchanged.
    challenge = query.code_challenge;
    return signInCallback(code, query.state, personId);
  };
  const signIn = async () => {
    await identity.auth('begin');
    await client.complete(browserLink());
    await identity.auth('status');
    // Tests count only the calls that come after the sign-in.
    calls.length = 0;
  };
  return {
    ...identity,
    client,
    storage,
    state,
    account,
    services,
    calls,
    pages,
    onSignedIn,
    onFailed,
    onRefused,
    mayEnd,
    system,
    browserLink,
    signIn,
  };
}

test('signs in through the browser: the link of its own page, once', async () => {
  const { auth, client, storage, pages, onSignedIn, onFailed, browserLink } = start();
  // Without a cookie there is nobody to ask about, so the answer is null without a request.
  expect(await auth('status')).toBeNull();
  expect(received).toEqual([]);

  await auth('begin');
  expect(pages[0]?.href.startsWith(`${apiOrigin}/sign-in?`)).toBe(true);
  const link = browserLink();
  // A link to another place in the app is not a failed sign-in.
  await client.complete('trellane:/onboarding');
  expect(onFailed).not.toHaveBeenCalled();
  const foreign = signInCallback(code, 's'.repeat(43), person.id);
  // A state that no page has, the right link with something added, and the right link without its
  // fragment. Each one counts as a failure before the cloud hears of it, and none uses up the
  // page.
  const useless = [foreign, `${link}&more=1`, link.replace(/#.*/, '')];
  for (const other of useless) await client.complete(other);
  expect(received).toEqual([]);
  expect(onFailed).toHaveBeenCalledTimes(3);

  // Both start before either has its answer, yet only one exchange may go out.
  await Promise.all([client.complete(link), client.complete(link)]);
  expect(client.getCookie()).toBe('session=one%3D');
  expect(storage.getItem('trellane_cookie')).toBe('D3%eno=noisses');
  // Once the page has been used, its link and even a spoilt copy of it are passed over in silence:
  // the failures stay at three.
  await client.complete(link);
  await client.complete(useless[1] as string);
  expect(onSignedIn).toHaveBeenCalledOnce();
  expect(onFailed).toHaveBeenCalledTimes(3);
  expect(received).toHaveLength(1);
  expect(await auth('status')).toEqual(person);
});

test('where the system refuses its secrets, people are signed in until the app quits, and nobody older comes back', async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'trellane-sign-in-')), 'sign-in.json');
  await start(file).signIn();
  const refused = start(file);
  refused.system.refuses = true;
  // Asked twice, because the refusal to open may be reported only once.
  expect(await refused.auth('status')).toBeNull();
  expect(await refused.auth('status')).toBeNull();
  // The next start may be allowed to open it.
  expect(await start(file).auth('status')).toEqual(person);

  await refused.signIn();
  expect(await refused.auth('status')).toEqual(person);
  // One "opening" for both checks above, and one "keeping" for the new sign-in that could not be
  // sealed.
  expect(refused.onRefused.mock.calls).toEqual([['opening'], ['keeping']]);
  // The older sign-in has to go from the disk, or the next start would bring that person back in
  // place of the one who signed in last.
  expect(existsSync(file)).toBe(false);
  await refused.auth('sign-out');
  expect(refused.client.getCookie()).toBe('');

  refused.system.refuses = false;
  await refused.signIn();
  expect(await start(file).auth('status')).toEqual(person);
});

test('where the disk takes no sign-in, people are signed in until the app quits', async () => {
  // The path is a folder, so writing a file there fails although the secrets work.
  const file = mkdtempSync(join(tmpdir(), 'trellane-sign-in-'));
  const { auth, client, onRefused, onSignedIn, signIn } = start(file);
  await signIn();
  expect(onSignedIn).toHaveBeenCalledOnce();
  expect(await auth('status')).toEqual(person);
  expect(onRefused.mock.calls).toEqual([['keeping']]);
  await auth('sign-out');
  expect(client.getCookie()).toBe('');
});

test('with two pages open, the first one still signs in; a refused code leaves the way open', async () => {
  const { auth, client, pages, onFailed, browserLink } = start();
  await auth('begin');
  await auth('begin');
  const link = browserLink(pages[0]);
  // browserLink has just set the challenge of the first page. It is swapped for a wrong one to get
  // a refusal, and put back for the second try with the same link.
  const right = challenge;
  challenge = 'another';
  await client.complete(link);
  expect(onFailed).toHaveBeenCalledOnce();
  expect(client.getCookie()).toBe('');
  challenge = right;
  await client.complete(link);
  expect(client.getCookie()).not.toBe('');
});

const json = (status: number, body: unknown) => (response: ServerResponse) =>
  response.writeHead(status).end(JSON.stringify(body));
// "ended" means that the cloud has said nobody is signed in. "fails" means that it has not
// answered the question, so the check rejects, and the cookie and the session stay.
test.each<[string, (response: ServerResponse) => void, 'ended' | 'fails']>([
  ['no session', json(200, null), 'ended'],
  ['401', json(401, {}), 'ended'],
  ['a fault of the cloud', json(500, {}), 'fails'],
  ['too many requests', json(429, {}), 'fails'],
  ['no connection', (response) => response.destroy(), 'fails'],
  ['a page of somebody else', (response) => response.end('<html>'), 'fails'],
  ['an answer about something else', json(200, { ok: true }), 'fails'],
])('a session check answered by %s', async (_case, answer, outcome) => {
  const { auth, client, account, supportActor, calls, signIn } = start();
  await signIn();
  const session = account.session();
  expect(supportActor()).toBe(person.id);
  sessionAnswer = answer;
  if (outcome === 'fails') await expect(auth('status')).rejects.toThrow();
  else expect(await auth('status')).toBeNull();
  expect(client.getCookie() !== '').toBe(outcome !== 'ended');
  expect(account.session()).toBe(outcome === 'ended' ? undefined : session);
  expect(session?.signal.aborted).toBe(outcome === 'ended');
  // An ended session lets go of its things in eight calls. A failed check makes none, so an outage
  // costs people nothing.
  expect(calls).toHaveLength(outcome === 'ended' ? 8 : 0);
});

test('a session check that was overtaken by a new sign-in touches nothing of it', async () => {
  const { auth, client, storage, account, signIn } = start();
  await signIn();
  // The new cookie arrives while the check with the old one is under way: "wen" opens as "new".
  // The answer is about the old cookie and must end neither the new one nor its session.
  sessionAnswer = (response) => {
    storage.setItem('trellane_cookie', 'wen');
    json(200, null)(response);
  };
  await auth('status');
  expect(client.getCookie()).toBe('new');
  expect(account.session()?.userId).toBe(person.id);
});

test('a vanished cookie takes the person along, once', async () => {
  const { storage, account, calls, dropVanishedPerson, signIn } = start();
  await signIn();
  // The cookie is still there, so nothing happens.
  dropVanishedPerson();
  expect(calls).toEqual([]);
  storage.clear();
  dropVanishedPerson();
  dropVanishedPerson();
  expect(account.session()).toBeUndefined();
  // Four calls for two drops: the second one finds nobody left.
  expect(calls).toEqual(letGoAtSignOut.slice(1, 5));
});

test('passwords wait while a session has run out, and only for the person whose they are', async () => {
  const { auth, storage, calls, client, browserLink, dropVanishedPerson, signIn } = start();
  // Lets the session run out, signs in again and tells whether clearActionNotices was called on
  // the way in. The calls made by the drop itself are emptied out first.
  const signInAgain = async () => {
    storage.clear();
    dropVanishedPerson();
    calls.length = 0;
    await auth('begin');
    await client.complete(browserLink());
    await auth('status');
    return calls.includes('clearActionNotices');
  };
  await signIn();
  expect(await signInAgain()).toBe(false);
  // The link still names the first person, but the cloud now answers with another id.
  sessionAnswer = json(200, { user: { ...person, id: randomUUID() } });
  expect(await signInAgain()).toBe(true);
});

/** A run that goes on until it is told to settle, so that a sign-out waits for it. */
function runThatHolds(calls: string[]) {
  // The executor of a promise runs at once, so settle is the real resolver by the time the run is
  // returned.
  let settle = () => {};
  const settled = new Promise<void>((resolve) => {
    settle = resolve;
  });
  return { cancel: () => void calls.push('cancel run'), settled, settle: () => settle() };
}

test('signs out in order, after the last run has ended', async () => {
  const { auth, client, account, state, calls, signIn } = start();
  await signIn();
  state.registrationHandoff = 'pending';
  const run = runThatHolds(calls);
  state.runs.set('run', run);

  const signingOut = auth('sign-out');
  // From here the sign-out waits for the run, which lets the test look at it halfway: the session
  // is already gone.
  await expect.poll(() => calls).toContain('cancel run');
  expect(account.session()).toBeUndefined();
  run.settle();
  expect(await signingOut).toBeNull();

  // Nine calls come before the run is cancelled and the others after it, with
  // clearProviderSessions at the very end.
  expect(calls).toEqual([
    ...letGoAtSignOut.slice(0, 9),
    'cancel run',
    ...letGoAtSignOut.slice(9),
    'clearProviderSessions',
  ]);
  // Polled, as the request may arrive after the sign-out has answered. It still carries the old
  // cookie.
  await expect.poll(() => received.at(-1)).toBe(`${SIGN_IN_PATHS.signOut} session=one%3D`);
  expect(client.getCookie()).toBe('');
  expect(state).toMatchObject({ registrationHandoff: undefined, signingOut: false });
});

test('another person comes in once whoever is here has left, and the same one ends nothing', async () => {
  const { auth, client, account, state, calls, mayEnd, pages, browserLink, signIn } = start();
  await signIn();
  const june = { ...person, id: randomUUID() };
  const run = runThatHolds(calls);
  state.runs.set('run', run);
  // The id in the link says who is coming before the code is exchanged, so whoever is here can be
  // asked first.
  const come = async ({ id }: { id: string }) => {
    await auth('begin');
    return client.complete(browserLink(pages.at(-1), id));
  };

  await come(person);
  await auth('status');
  // The same person is not asked to make way, and apart from the calls named Support or Kept
  // nothing is touched.
  expect([mayEnd.mock.calls, calls.filter((name) => !/Support|Kept/.test(name))]).toEqual([[], []]);

  mayEnd.mockResolvedValueOnce(false);
  const exchanged = received.length;
  await come(june);
  // After a no the code is not even exchanged: no request more than before, and the first person
  // stays.
  expect([received.length, account.session()?.userId]).toEqual([exchanged, person.id]);

  // Set before the change of person and still there after it, while a plain sign-out clears it.
  state.registrationHandoff = 'hers';
  const coming = come(june);
  await expect.poll(() => calls).toContain('cancel run');
  expect(client.getCookie()).not.toBe('');
  run.settle();
  state.runs.clear();
  sessionAnswer = json(200, { user: june });
  await coming;
  expect(await auth('status')).toEqual(june);
  expect(account.session()?.userId).toBe(june.id);
  expect(state.registrationHandoff).toBe('hers');
  expect(calls).toContain('clearProviderSessions');
});

test('whoever has come in while somebody else was asked to make way stays, or is asked themselves', async () => {
  const { auth, client, account, mayEnd, pages, browserLink, signIn } = start();
  await signIn();
  const june = { ...person, id: randomUUID() };
  await auth('begin');
  await auth('begin');
  const answers: ((mayEnd: boolean) => void)[] = [];
  // Each question stays open until the test answers it: answers[0] belongs to the earlier link,
  // answers[1] to the later one.
  mayEnd.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  const earlier = client.complete(browserLink(pages.at(-2), june.id));
  const later = client.complete(browserLink(pages.at(-1), june.id));
  answers[1]?.(true);
  await later;
  sessionAnswer = json(200, { user: june });
  await auth('status');
  // This yes was given for the person who has left since, so it must not end the session of the
  // one who is here now.
  answers[0]?.(true);
  await earlier;
  expect(account.session()?.userId).toBe(june.id);
  expect(client.getCookie()).not.toBe('');
});

test('whoever comes in unannounced finds nothing at work for the person before', async () => {
  const { auth, client, account, state, calls, browserLink, signIn } = start();
  await signIn();
  const run = runThatHolds(calls);
  state.runs.set('run', run);
  await auth('begin');
  await client.complete(browserLink());
  // The link named the first person, so nobody was asked to make way. Only the status check finds
  // out that somebody else has come, and it waits for the run before it changes the session.
  sessionAnswer = json(200, { user: { ...person, id: randomUUID() } });
  const checked = auth('status');
  await expect.poll(() => calls).toContain('cancel run');
  expect(account.session()?.userId).toBe(person.id);
  run.settle();
  await checked;
  expect(account.session()?.userId).not.toBe(person.id);
  expect(calls).toContain('clearProviderSessions');
});

test('what goes on after a session has run out is there for its person, and for nobody else', async () => {
  const { auth, client, account, storage, state, calls, mayEnd, pages, browserLink, signIn } =
    start();
  await signIn();
  const session = account.session();
  // This run never settles, so the status check below would hang if the end of a session waited
  // for it.
  state.runs.set('run', runThatHolds(calls));
  sessionAnswer = json(200, null);
  await auth('status');
  calls.length = 0;
  sessionAnswer = json(200, { user: person });
  await auth('begin');
  await client.complete(browserLink(pages.at(-1), person.id));
  await auth('status');
  expect(calls.filter((name) => !/Support|Kept/.test(name))).toEqual([]);
  // The session object from before goes on with the new cookie, so work that holds it can
  // continue.
  expect(session?.headers().cookie).toBe(client.getCookie());

  storage.clear();
  mayEnd.mockResolvedValueOnce(false);
  await auth('begin');
  await client.complete(browserLink(pages.at(-1), randomUUID()));
  // The one question is about the stranger; the return of the same person asked none. After the
  // no, no cookie is taken.
  expect([mayEnd.mock.calls.length, client.getCookie()]).toEqual([1, '']);
});

test('nobody gets signed in while a sign-out runs', async () => {
  const { auth, client, account, state, calls, browserLink, signIn } = start();
  await signIn();
  await auth('begin');
  const run = runThatHolds(calls);
  state.runs.set('run', run);
  const signingOut = auth('sign-out');
  await expect(auth('sign-out')).rejects.toThrow('Sign-out is already in progress.');
  await expect(auth('begin')).rejects.toThrow('Wait for sign-out to finish.');
  // Neither a check nor a link from a page opened before the sign-out may bring the person back
  // while it runs.
  await auth('status');
  await client.complete(browserLink());
  expect(account.session()).toBeUndefined();
  run.settle();
  await signingOut;
  expect(client.getCookie()).toBe('');
});

test('a sign-out that the cloud does not take is sent again until it does', async () => {
  const { auth, client, signIn } = start();
  await signIn();
  signOutStatus = 503;
  expect(await auth('sign-out')).toBeNull();
  expect(client.getCookie()).toBe('');
  const asked = () => received.filter((line) => line.startsWith(SIGN_IN_PATHS.signOut)).length;
  // The server notes the request and answers it in one go, so once the count is 1 the 503 is
  // already written and the status can change for the next try.
  await expect.poll(asked).toBe(1);
  signOutStatus = 200;
  await expect.poll(asked).toBe(2);
});

test.each(letGoAtSignOut.slice(1))(
  'a sign-out that fails at %s still ends signed out',
  async (name) => {
    const { auth, client, account, state, services, signIn } = start();
    await signIn();
    // The cast only satisfies the types; name can be any entry of the list but the first.
    services[name as 'signedOut'] = () => {
      throw new Error('It does not stop.');
    };
    // The caller hears of the error, yet the cookie is gone, the cloud is told, and signingOut is
    // false again, so that a later sign-out is not turned away.
    await expect(auth('sign-out')).rejects.toThrow();
    expect(client.getCookie()).toBe('');
    await expect.poll(() => received.at(-1)).toBe(`${SIGN_IN_PATHS.signOut} session=one%3D`);
    expect(state.signingOut).toBe(false);
    expect(account.session()).toBeUndefined();
  },
);
