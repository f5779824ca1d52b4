import { randomBytes } from 'node:crypto';
import type { Context, Hono } from 'hono';
import { html } from 'hono/html';
import { hashOf } from '../../../shared/hash.ts';
import { plainPage, protectedPage } from '../../http/plain-page.ts';
import { whoseAddress } from '../../http/whose-address.ts';
import { beginConnecting } from '../connecting.ts';
import { isGitHubLogin } from '../names.ts';
import type { Keeping } from './repositories.ts';

const PAGE = '/github/authorize';
const PRESSED_TWICE = 30_000;

/** Answers the address at which the person lets Trellane use their GitHub account. */
export async function beginConnection(
  { database, origin }: Keeping,
  userId: string,
): Promise<string> {
  const state = await beginConnecting(database, userId);
  return `${origin}${PAGE}?state=${state}`;
}

/**
 * Stands in for GitHub's own page while the service has no GitHub App: the person names their account.
 * The address is opened in a browser that may know nothing of the desktop app's session, so its state
 * alone says whose connection it is.
 */
export const namingPage =
  ({ database, origin, userOf }: Keeping) =>
  (app: Hono) => {
    const waiting = (state: string) =>
      database
        .selectFrom('github_authorizations')
        .innerJoin('users', 'users.id', 'user_id')
        .select(['user_id', 'email', 'account'])
        .where('state_hash', '=', hashOf(state))
        .where('expires_at', '>', new Date())
        .executeTakeFirst();

    const question = async (context: Context, person: Asking, state: string, error?: string) => {
      const asked = await userOf(context.req.raw.headers);
      const note = await whoseAddress(database, { userId: person.user_id, asked });
      return questionPage(person.email, { state, note, error });
    };

    app.use(PAGE, protectedPage);

    app.get(PAGE, async (context) => {
      const state = context.req.query('state') ?? '';
      const person = await waiting(state);
      if (!person || person.account) return context.html(expired(), 404);
      return context.html(await question(context, person, state));
    });

    app.post(PAGE, async (context) => {
      const form = await context.req.parseBody();
      const [state, login] = [String(form.state), String(form.login)];
      const person = await waiting(state);
      // Whoever presses twice sees the second answer alone, so it has to hold a key, too.
      if (!person || (person.account && person.account !== login))
        return context.html(expired(), 404);
      if (!isGitHubLogin(login))
        return context.html(
          await question(context, person, state, 'Enter a GitHub user name.'),
          400,
        );
      const key = randomBytes(20).toString('hex');
      const account = await database
        .insertInto('github_accounts')
        .values({ login: login.toLowerCase(), user_id: person.user_id, key_hash: hashOf(key) })
        .onConflict((conflict) =>
          conflict
            .column('login')
            .doUpdateSet({ key_hash: hashOf(key) })
            .where('github_accounts.user_id', '=', person.user_id),
        )
        .returning('login')
        .executeTakeFirst();
      if (!account) {
        const taken = `Another person has connected the account ${login}.`;
        return context.html(await question(context, person, state, taken), 409);
      }
      await database
        .updateTable('users')
        .set({ github_login: login })
        .where('id', '=', person.user_id)
        .execute();
      await database
        .updateTable('github_authorizations')
        .set({ account: login, expires_at: new Date(Date.now() + PRESSED_TWICE) })
        .where('state_hash', '=', hashOf(state))
        .execute();
      return context.html(connected(login, key, origin));
    });
  };

interface Asking {
  user_id: string;
  email: string;
}

const questionPage = (
  email: string,
  {
    state,
    note,
    error = '',
  }: { state: string; note: Awaited<ReturnType<typeof whoseAddress>>; error: string | undefined },
) =>
  plainPage(
    'Connect GitHub to Trellane',
    html`<p>Trellane asks to work on repositories of your GitHub account for <b>${email}</b>.</p>
      ${note}
      <p>This service has no GitHub App yet, so it keeps the repositories itself, under the name below.</p>
      <form method="post">
        <input type="hidden" name="state" value="${state}" />
        <label>GitHub user name <input name="login" required autofocus maxlength="39" /></label>
        <p role="alert">${error}</p>
        <button>Allow</button>
      </form>`,
  );

const connected = (login: string, key: string, origin: string) =>
  plainPage(
    'GitHub is connected',
    html`<p>You can close this page and return to Trellane.</p>
      <p>To use the repositories with Git yourself, clone <code>${origin}/github/owner/name.git</code>
        as <b>${login}</b> with this password. It is shown only now, and the one before it has ended:</p>
      <p><code>${key}</code></p>`,
  );

const expired = () =>
  plainPage('This page has expired', html`<p>Choose “Connect” in Trellane again.</p>`);
