import { randomBytes } from 'node:crypto';
import type { Hono } from 'hono';
import { html } from 'hono/html';
import { hashOf } from '../../../shared/hash.ts';
import { plainPage, protectedPage } from '../../http/plain-page.ts';
import { Refusal } from '../../http/refusal.ts';
import { whoseAddress } from '../../http/whose-address.ts';
import { beginConnecting, inAWhile } from '../connecting.ts';
import type { Keeping } from '../kept/index.ts';
import { type GitHubAccount, type GitHubStore, saveAccount, tokensOf } from './accounts.ts';
import { unlessMissing, unlessRefused } from './client.ts';

/** What is left of an account that was connected, for whoever presses twice. */
type Connected = Pick<GitHubAccount, 'login'>;

/** Where GitHub sends people back to. */
export const RETURN_PAGE = '/github/connected';

/** Answers GitHub's own page, at which the person lets the App use their account. */
export async function beginAuthorization(
  { database, client }: GitHubStore,
  origin: string,
  userId: string,
): Promise<string> {
  const state = await beginConnecting(database, userId);
  const page = new URL('/login/oauth/authorize', client.web);
  page.search = `${new URLSearchParams({ client_id: client.clientId, redirect_uri: origin + RETURN_PAGE, state })}`;
  return page.href;
}

/**
 * GitHub lets an App that it knows through at once. So whoever was sent somebody else's link would connect their account
 * there without a word: this page asks first. Only who sees it knows the key of its answer.
 */
export const returnPage =
  ({ origin, userOf, ...store }: GitHubStore & Pick<Keeping, 'origin' | 'userOf'>) =>
  (app: Hono) => {
    const { database, secrets } = store;
    const waiting = (key: string) =>
      database
        .selectFrom('github_authorizations')
        .innerJoin('users', 'users.id', 'user_id')
        .select(['state_hash', 'user_id', 'email', 'account'])
        .where('state_hash', '=', hashOf(key))
        .where('expires_at', '>', new Date())
        .executeTakeFirst();

    app.use(RETURN_PAGE, protectedPage);

    app.get(RETURN_PAGE, async (context) => {
      const { code = '', state = '' } = context.req.query();
      const attempt = await waiting(state);
      if (!attempt || attempt.account) return context.html(expired(), 404);
      let account: GitHubAccount | undefined;
      try {
        account = code ? await accountBehind(store, origin, code) : undefined;
      } catch (error) {
        if (error instanceof Refusal) return context.html(silent(), error.status);
        throw error;
      }
      if (!account) return context.html(nothing());
      const key = randomBytes(32).toString('hex');
      const asked = await database
        .updateTable('github_authorizations')
        .set({
          state_hash: hashOf(key),
          account: secrets.seal(JSON.stringify(account)),
          expires_at: inAWhile(),
        })
        .where('state_hash', '=', attempt.state_hash)
        .returning('user_id')
        .executeTakeFirst();
      if (!asked) return context.html(expired(), 404);
      const note = await whoseAddress(database, {
        userId: attempt.user_id,
        asked: await userOf(context.req.raw.headers),
      });
      return context.html(question(account.login, attempt.email, { key, note }));
    });

    app.post(RETURN_PAGE, async (context) => {
      const { key } = await context.req.parseBody();
      const attempt = await waiting(String(key));
      const text = attempt?.account && secrets.open(attempt.account);
      if (!text) return context.html(expired(), 404);
      const account: GitHubAccount | Connected = JSON.parse(text);
      const { login } = account;
      if ('tokens' in account) {
        await saveAccount(store, attempt.user_id, account);
        await database
          .updateTable('github_authorizations')
          .set({ account: secrets.seal(JSON.stringify({ login } satisfies Connected)) })
          .where('state_hash', '=', attempt.state_hash)
          .execute();
      }
      return context.html(connected(login));
    });
  };

/** Nothing where GitHub does not take the code, which may be old or made up. */
async function accountBehind(
  { client }: GitHubStore,
  origin: string,
  code: string,
): Promise<GitHubAccount | undefined> {
  const redirectUrl = origin + RETURN_PAGE;
  const signed = await unlessRefused(client.sign.createToken({ code, redirectUrl }));
  if (!signed) return;
  const { authentication } = signed;
  const person = client.person(authentication.token);
  const answer = await unlessMissing(person.rest.users.getAuthenticated());
  return (
    answer && {
      id: String(answer.data.id),
      login: answer.data.login,
      tokens: tokensOf(authentication),
    }
  );
}

const question = (
  login: string,
  email: string,
  { key, note }: { key: string; note: Awaited<ReturnType<typeof whoseAddress>> },
) =>
  plainPage(
    `Connect @${login} to ${email}?`,
    html`<p>Trellane then works on the repositories of this GitHub account for <b>${email}</b>.</p>
      ${note}
      <form method="post">
        <button name="key" value="${key}">Connect</button>
      </form>
      <p>If this is not your e-mail address, close this page: somebody else has sent you here.</p>`,
  );

const connected = (login: string) =>
  plainPage(
    'GitHub is connected',
    html`<p>Trellane works with <b>@${login}</b> now. You can close this page and return to the app.</p>`,
  );

const nothing = () =>
  plainPage(
    'Nothing was connected',
    html`<p>GitHub did not allow it. Choose “Connect” in Trellane to try again.</p>`,
  );

const silent = () =>
  plainPage(
    'GitHub does not answer',
    html`<p>Nothing was connected. Wait a moment, then choose “Connect” in Trellane again.</p>`,
  );

const expired = () =>
  plainPage('This page has expired', html`<p>Choose “Connect” in Trellane again.</p>`);
