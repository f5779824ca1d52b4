import { createHash, createHmac, randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { sql } from 'kysely';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  accountRequests,
  currentSession,
  invitationRequests,
  newPasswordToken,
  readSignInCallback,
  registrationRequests,
  SIGN_IN_PATHS,
  teamRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { SCHEME, SUPPORT_ADDRESS } from '../../shared/product.ts';
import type { Mail } from '../base/mail.ts';
import { cookieOf, PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { askForNewPassword } from './new-password.ts';

const dataFolder = mkdtempSync(join(tmpdir(), 'data-'));
let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud({ dataFolder });
});
afterAll(() => cloud.close());

const post = (path: string, body: object, headers: Record<string, string> = {}) =>
  fetch(cloud.origin + path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
const desktop = { origin: `${SCHEME}:/` };

const begun = () => {
  const verifier = randomBytes(32).toString('base64url');
  return {
    verifier,
    query: {
      client_id: 'trellane-desktop',
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      state: randomBytes(32).toString('base64url'),
    },
  };
};

test('a browser hands its person to the desktop app once, and only to the one that began', async () => {
  const { cookie, user } = await cloud.person('hana@example.com');
  const { verifier, query } = begun();
  const transfer = async () => {
    const answer = await post(SIGN_IN_PATHS.transfer, { ...query, signup: '0' }, { cookie });
    return readSignInCallback((await answer.json()).link);
  };
  const exchange = (fields: object) => post(SIGN_IN_PATHS.token, fields, desktop);

  const stolen = await transfer();
  expect((await exchange({ ...stolen, code_verifier: begun().verifier })).status).toBe(400);
  expect((await exchange({ ...stolen, code_verifier: verifier })).status).toBe(400);

  const callback = await transfer();
  const answer = await exchange({ ...callback, code_verifier: verifier });
  expect(answer.status).toBe(200);
  const desktopCookie = cookieOf(answer);
  expect(desktopCookie).not.toBe(cookie);
  const again = await exchange({ ...callback, code_verifier: verifier });
  expect(await again.json()).toMatchObject({
    error: 'This sign-in link is no longer valid. Start again.',
  });

  const session = await fetch(cloud.origin + SIGN_IN_PATHS.session, {
    headers: { ...desktop, cookie: desktopCookie },
  });
  expect(session.headers.getSetCookie()).toEqual([]);
  expect(currentSession.parse(await session.json())?.user).toEqual(user);

  expect((await post(SIGN_IN_PATHS.signOut, {}, { ...desktop, cookie: desktopCookie })).ok).toBe(
    true,
  );
  expect(await cloud.caller(desktopCookie).ask(accountRequests.me, {})).toEqual({ user: null });
  expect(await cloud.caller(cookie).ask(accountRequests.me, {})).toEqual({ user });
});

test('a signed-out read is an answer, not a refusal; everything else asks to sign in', async () => {
  const nobody = cloud.caller();
  expect(await nobody.ask(accountRequests.me, {})).toEqual({ user: null });
  const session = await fetch(cloud.origin + SIGN_IN_PATHS.session);
  expect([session.status, await session.json()]).toEqual([200, null]);
  expect(await nobody.send(workspaceRequests.list, {})).toMatchObject({ status: 401 });
  const transfer = await post(SIGN_IN_PATHS.transfer, begun().query);
  expect([transfer.status, (await transfer.json()).error]).toEqual([401, 'Sign in to continue.']);
  const wrong = { email: 'nobody@example.com', password: PASSWORD };
  const refused = await post(SIGN_IN_PATHS.signIn, wrong);
  expect([refused.status, (await refused.json()).error]).toEqual([
    403,
    'Invalid email or password.',
  ]);
});

test('a session ends with its time, and nobody signs one in the name of the service', async () => {
  const { cookie, user, ask } = await cloud.person('late@example.com');
  const [name, value = ''] = cookie.split('=');
  const [token = ''] = value.split('.');
  const other = createHmac('sha256', 'another secret').update(token).digest('base64');
  for (const forged of [token, `${token}.`, `${token}.${encodeURIComponent(other)}`])
    expect(await cloud.caller(`${name}=${forged}`).ask(accountRequests.me, {})).toEqual({
      user: null,
    });
  expect(await ask(accountRequests.me, {})).toEqual({ user });
  const sessions = cloud.database.updateTable('sessions').where('user_id', '=', user.id);
  await sessions.set({ expires_at: new Date() }).execute();
  expect(await ask(accountRequests.me, {})).toEqual({ user: null });
});

test('a session ends 30 days after its last use, which is noted once a day and fails no request', async () => {
  const { user, ask } = await cloud.person('always@example.com');
  const days = (count: number) => new Date(Date.now() + count * 86_400_000);
  const sessions = cloud.database.updateTable('sessions').where('user_id', '=', user.id);
  const daysLeft = async (from: number) => {
    await sessions.set({ expires_at: days(from) }).execute();
    expect(await ask(accountRequests.me, {})).toEqual({ user });
    const { expires_at } = await cloud.database
      .selectFrom('sessions')
      .select('expires_at')
      .where('user_id', '=', user.id)
      .executeTakeFirstOrThrow();
    return Math.round((+expires_at - Date.now()) / 8_640_000) / 10;
  };
  expect([await daysLeft(0.1), await daysLeft(29.5)]).toEqual([30, 29.5]);
  await sql`alter table sessions add constraint kept check (expires_at < now() + interval '9 days') not valid`.execute(
    cloud.database,
  );
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await daysLeft(8)).toBe(8);
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
  await sql`alter table sessions drop constraint kept`.execute(cloud.database);
});

test('a session that could not be ended is no sign-out', async () => {
  const { cookie, user, ask } = await cloud.person('still@example.com');
  await sql`create rule kept as on delete to sessions do instead nothing`.execute(cloud.database);
  expect((await post(SIGN_IN_PATHS.signOut, {}, { cookie })).status).toBe(503);
  expect(await ask(accountRequests.me, {})).toEqual({ user });
  await sql`drop rule kept on sessions`.execute(cloud.database);
  expect((await post(SIGN_IN_PATHS.signOut, {}, { cookie })).status).toBe(200);
  expect(await ask(accountRequests.me, {})).toEqual({ user: null });
});

test('who guesses passwords is slowed down, and nobody else behind the same proxy', async () => {
  const attempt = async (address: string) => {
    const headers = { 'x-forwarded-for': `198.51.100.1, ${address}` };
    const guess = { email: 'ann@example.com', password: 'a guess' };
    const answer = await post(SIGN_IN_PATHS.signIn, guess, headers);
    return [answer.status, Number(answer.headers.get('retry-after')) > 0];
  };
  await Promise.all(Array.from({ length: 20 }, () => attempt('203.0.113.7')));
  expect(await attempt('203.0.113.7')).toEqual([429, true]);
  expect(await attempt('203.0.113.8')).toEqual([403, false]);
});

test('who guesses from many addresses is slowed down too, and does not lock the owner out', async () => {
  const { user } = await cloud.person('guessed@example.com');
  const from = async (address: string, password: string) => {
    const headers = { 'x-forwarded-for': address };
    return (await post(SIGN_IN_PATHS.signIn, { email: user.email, password }, headers)).status;
  };
  expect(await from('192.0.2.1', PASSWORD)).toBe(200);
  const guesses = await Promise.all(
    Array.from({ length: 60 }, (_, index) => from(`203.0.113.${100 + index}`, 'a guess')),
  );
  expect(guesses.filter((status) => status === 403)).toHaveLength(30);
  expect(await from('203.0.113.99', PASSWORD)).toBe(429);
  expect(await from('192.0.2.1', PASSWORD)).toBe(200);
});

test('an account that was made by halves can be made again', async () => {
  const owner = await cloud.person('host@example.com');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const email = 'half@example.com';
  await owner.ask(teamRequests.invite, { org, body: { email, role: 'editor' } });
  const url = cloud.mailedLink();
  const signUp = async () => {
    const account = { email, password: PASSWORD, name: 'Half' };
    const invite = url.split('#invite=')[1] ?? '';
    const headers = { 'x-trellane-invite': invite, 'x-forwarded-for': '192.0.2.2' };
    return (await post(SIGN_IN_PATHS.signUp, account, headers)).status;
  };
  const log = vi.spyOn(console, 'error').mockReturnValue();
  await sql`alter table credentials add constraint broken check (password is null) not valid`.execute(
    cloud.database,
  );
  expect(await signUp()).toBe(500);
  log.mockRestore();
  await sql`alter table credentials drop constraint broken`.execute(cloud.database);
  expect(await signUp()).toBe(200);
});

test('a forgotten password is replaced by a link that is good once, which ends all that a lost computer holds', async () => {
  const { user, ask, cookie } = await cloud.person('forgetful@example.com');
  const { query, verifier } = begun();
  const code = await post(SIGN_IN_PATHS.transfer, query, { cookie });
  const callback = readSignInCallback((await code.json()).link);
  await cloud.database
    .insertInto('github_accounts')
    .values({ login: 'forgetful', user_id: user.id, key_hash: 'key' })
    .execute();
  const service = { folder: dataFolder, port: Number(new URL(cloud.origin).port) };
  await expect(askForNewPassword(service, 'nobody@example.com')).rejects.toThrow(/^Nobody has/);
  const elsewhere = { ...service, folder: mkdtempSync(join(tmpdir(), 'other-')) };
  await expect(askForNewPassword(elsewhere, user.email)).rejects.toThrow(/another data folder/);
  const former = newPasswordToken(new URL(await askForNewPassword(service, user.email)));
  const token = newPasswordToken(
    new URL(await askForNewPassword(service, 'Forgetful@example.com')),
  );
  expect(readdirSync(dataFolder)).toEqual([]);

  const newPassword = 'another horse battery';
  const save = async (link: string, password = newPassword) =>
    (await post(SIGN_IN_PATHS.newPassword, { token: link, newPassword: password })).status;
  expect(await save(token, 'too short')).toBe(400);
  expect(await save(former)).toBe(400);
  expect(await save(token)).toBe(200);
  expect(await save(token)).toBe(400);
  expect(await ask(accountRequests.me, {})).toEqual({ user: null });
  const late = { ...callback, code_verifier: verifier };
  expect((await post(SIGN_IN_PATHS.token, late)).status).toBe(400);
  const ofGit = cloud.database.selectFrom('github_accounts').select('key_hash');
  expect(await ofGit.where('login', '=', 'forgetful').execute()).toEqual([{ key_hash: null }]);
  const signIn = async (password: string) =>
    (await post(SIGN_IN_PATHS.signIn, { email: user.email, password })).status;
  expect([await signIn(PASSWORD), await signIn(newPassword)]).toEqual([403, 200]);
});

test('nobody is refused because the memory is cleaned up meanwhile, as Node 20.19 did', async () => {
  const owner = await cloud.person('tidy@example.com');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const email = 'new@tidy.example';
  await owner.ask(teamRequests.invite, { org, body: { email, role: 'editor' } });
  const headers = { 'x-trellane-invite': cloud.mailedLink().split('#invite=')[1] ?? '' };
  setFlagsFromString('--expose-gc');
  const cleaning = setInterval(runInNewContext('gc'), 3);
  const account = { email, password: PASSWORD, name: 'New' };
  const made = await post(SIGN_IN_PATHS.signUp, account, headers);
  const signedIn = await post(SIGN_IN_PATHS.signIn, { email, password: PASSWORD });
  clearInterval(cleaning);
  expect([made.status, signedIn.status]).toEqual([200, 200]);
});

test('what no database could hold is left out of a sign-in', async () => {
  const answer = await post(SIGN_IN_PATHS.signIn, {
    email: 'a\0b@example.com',
    password: PASSWORD,
  });
  expect(answer.status).toBe(403);
});

test('a sign-in of unusual size is refused', async () => {
  const email = 'x'.repeat(100_000);
  const answer = await post(SIGN_IN_PATHS.signIn, { email, password: PASSWORD });
  expect(answer.status).toBe(413);
});

test('an account is made by invitation only, for the invited address', async () => {
  const owner = await cloud.person('owner@example.com');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  await owner.ask(teamRequests.invite, { org, body: { email: 'New@example.com', role: 'editor' } });
  const invite = cloud.mailedLink().split('#invite=')[1] ?? '';
  const signUp = (email: string, token: string) =>
    post(
      SIGN_IN_PATHS.signUp,
      { email, password: PASSWORD, name: 'New', callbackURL: '/onboarding' },
      { 'x-trellane-invite': token },
    );
  expect((await signUp('new@example.com', '')).status).toBe(403);
  expect((await signUp('other@example.com', invite)).status).toBe(403);
  const made = await signUp('new@example.com', invite);
  expect(await made.json()).toMatchObject({ user: { email: 'new@example.com' } });
  expect(cookieOf(made)).not.toBe('');
  expect(await (await signUp('new@example.com', invite)).json()).toMatchObject({
    code: 'USER_ALREADY_EXISTS_USE_ANOTHER_EMAIL',
  });
});

test('a link that its sender has seen lets somebody join, and proves no address', async () => {
  const mails: Mail[] = [];
  let delivery = 'not-configured';
  const unmailed = await startTestCloud({
    async deliver(mail) {
      mails.push(mail);
      return delivery;
    },
  });
  const owner = await unmailed.person('owner@example.com');
  const { id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const join = async (email: string) => {
    const { url } = await owner.ask(teamRequests.invite, { org, body: { email, role: 'editor' } });
    const token = url.split('#invite=')[1] ?? '';
    const made = await fetch(unmailed.origin + SIGN_IN_PATHS.signUp, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'x-trellane-invite': token },
      body: JSON.stringify({ email, password: PASSWORD, name: 'New' }),
    });
    const person = unmailed.caller(cookieOf(made));
    expect(await person.ask(invitationRequests.accept, { body: { token } })).toEqual({
      orgId: org,
    });
    return (await person.ask(registrationRequests.state, {})).emailVerified;
  };
  expect(await join('ann@example.com')).toBe(false);
  expect(mails.at(-1)).toMatchObject({
    to: 'ann@example.com',
    subject: 'Verify your email address for Trellane',
  });
  // A mail program that fails keeps nobody out.
  delivery = 'failed';
  expect(await join('new@example.com')).toBe(false);
  await unmailed.close();
});

test('a password is guessed in the one form that is counted', async () => {
  const { user } = await cloud.person('form@example.com');
  // As JSON it names nobody, as a form the account.
  const body = `{"email":"","x":"&email=${user.email}&password=${PASSWORD.replaceAll(' ', '+')}&x="}`;
  const answer = await fetch(cloud.origin + SIGN_IN_PATHS.signIn, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body,
  });
  expect(answer.status).toBe(400);
});

test('where anybody may make an account, the mail’s link proves the address and leads on', async () => {
  const open = await startTestCloud({ isRegistrationOpen: true });
  const email = 'dana@example.com';
  const made = await fetch(open.origin + SIGN_IN_PATHS.signUp, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email, password: PASSWORD, name: 'Dana', callbackURL: '/onboarding' }),
  });
  const dana = open.caller(cookieOf(made));
  const state = () => dana.ask(registrationRequests.state, {});
  const [first, again] = await Promise.all([state(), state()]);
  expect(first).toEqual({ workspaceId: expect.any(String), emailVerified: false });
  expect(again).toEqual(first);
  const [mail] = open.mails;
  expect(mail?.to).toBe(email);
  const link = /https?:\S+/.exec(mail?.text ?? '')?.[0] ?? '';
  const followed = await fetch(link, { redirect: 'manual' });
  expect(followed.headers.get('location')).toBe('/onboarding');
  expect(await state()).toEqual({ ...first, emailVerified: true });
  for (const elsewhere of ['https://elsewhere.example/', '/.//elsewhere.example']) {
    const page = new URLSearchParams({ token: 'none', callbackURL: elsewhere });
    const answer = await fetch(`${open.origin}${SIGN_IN_PATHS.verify}?${page}`, {
      redirect: 'manual',
    });
    expect([answer.status, answer.headers.get('location')]).toEqual([400, null]);
  }
  await open.close();
});

test('our support signs up nowhere: whoever runs the service makes its account', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'support-'));
  const open = await startTestCloud({ isRegistrationOpen: true, dataFolder: folder });
  const account = { email: SUPPORT_ADDRESS, password: PASSWORD, name: 'Eve' };
  for (const email of [SUPPORT_ADDRESS, SUPPORT_ADDRESS.toUpperCase()]) {
    const answer = await fetch(open.origin + SIGN_IN_PATHS.signUp, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ ...account, email }),
    });
    expect(answer.status).toBe(403);
  }
  // From a time when that was possible.
  await open.signIn.createAccount(account);
  const eve = open.caller(await signInCookie(open.origin, SUPPORT_ADDRESS));
  const service = { folder, port: Number(new URL(open.origin).port) };
  await askForNewPassword(service, SUPPORT_ADDRESS);
  expect(await eve.ask(accountRequests.me, {})).toEqual({ user: null });
  await expect(signInCookie(open.origin, SUPPORT_ADDRESS)).rejects.toThrow();
  const [made, ...others] = await open.database
    .selectFrom('users')
    .select('email_verified')
    .where('email', '=', SUPPORT_ADDRESS)
    .execute();
  expect([made, others]).toEqual([{ email_verified: true }, []]);
  await open.close();
});

test('a write from another website is refused, whatever its cookie', async () => {
  const { cookie } = await cloud.person('target@example.com');
  const foreign = { cookie, origin: 'https://elsewhere.example' };
  for (const path of [SIGN_IN_PATHS.signOut, workspaceRequests.create.path])
    expect((await post(path, { name: 'Mine' }, foreign)).status).toBe(403);
});

test.each(['/api/auth/update-user', '/api/auth/list-sessions', '/api/auth/ok'])(
  '%s stays closed',
  async (path) => {
    expect((await fetch(cloud.origin + path)).status).toBe(404);
  },
);
