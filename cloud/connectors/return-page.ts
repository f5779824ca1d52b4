/*
 * Serves the page to which an outside service sends the browser back after a sign-in. GET works
 * out how the sign-in went and, if it can go ahead, asks the person to confirm, with a key in the
 * form; POST hands that key to confirmSignIn, which settles the attempt. Either way the visitor
 * ends at a closing page, or at a 404 when the attempt is no longer known.
 */
import type { Hono } from 'hono';
import { html } from 'hono/html';
import type { User } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { plainPage, protectedPage } from '../http/plain-page.ts';
import type { Services } from '../http/route.ts';
import { whoseAddress } from '../http/whose-address.ts';
import { confirmSignIn, RETURN_PAGE, returnFrom } from './sign-in.ts';

/**
 * What returnFrom gives is told apart by its key: with one there is still a question to ask,
 * without one the attempt has ended.
 */
type Returned = NonNullable<Awaited<ReturnType<typeof returnFrom>>>;
type Question = Extract<Returned, { key: string }>;
type Ending = Exclude<Returned, Question>;

/** Where people arrive from an outside service's sign-in, and are asked first. Trellane itself tells them more. */
export const connectorPages =
  (services: Services, userOf: (headers: Headers) => Promise<User | null>) => (app: Hono) => {
    // Registered ahead of both routes, since Hono runs handlers in the order in which they are
    // added.
    app.use(RETURN_PAGE, protectedPage);
    app.get(RETURN_PAGE, async (context) => {
      const { search } = new URL(context.req.url);
      // Takes just the query from the request and the rest from our own origin, so the address
      // doesn't depend on the host under which the request came in, such as behind a proxy.
      const returned = await returnFrom(services, new URL(services.origin + RETURN_PAGE + search));
      if (!returned) return context.html(expired(), 404);
      if (!('key' in returned)) return context.html(ended(returned));
      // May be null: a browser that isn't signed in gets the question, too.
      const asked = await userOf(context.req.raw.headers);
      return context.html(await question(services.database, returned, asked));
    });
    app.post(RETURN_PAGE, async (context) => {
      const { key } = await context.req.parseBody();
      const ending = await confirmSignIn(services, String(key));
      return ending ? context.html(ended(ending)) : context.html(expired(), 404);
    });
  };

async function question(
  database: Database,
  { key, account, attempt }: Question,
  asked: User | null,
) {
  const { workspace_id, user_id: userId, is_own } = attempt;
  // The email of whoever began the attempt, who need not be the person at this browser.
  const { email } = await database
    .selectFrom('users')
    .select('email')
    .where('id', '=', userId)
    .executeTakeFirstOrThrow();
  const { name } = await database
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', workspace_id)
    .executeTakeFirstOrThrow();
  // The html tag escapes the names and the email put into it, while the nested html pieces go in
  // as markup.
  return plainPage(
    `Connect ${account} to Trellane?`,
    html`<p>
        ${
          is_own
            ? html`Trellane then reads this account for <b>${email}</b>, in the workspace <b>${name}</b>.`
            : html`Trellane then reads this account for the websites of the workspace <b>${name}</b>, as <b>${email}</b> has asked.`
        }
      </p>
      ${await whoseAddress(database, { userId, asked })}
      <form method="post">
        <button name="key" value="${key}">Connect</button>
      </form>
      <p>If you have not begun this yourself, close this page: somebody else has sent you here.</p>`,
  );
}

/**
 * Any status besides 'connected' and 'cancelled' counts as a sign-in that did not finish.
 */
function ended({ status, label, workspace_id }: Ending) {
  const title =
    status === 'connected'
      ? `${label} is connected`
      : status === 'cancelled'
        ? 'Nothing was connected'
        : 'The sign-in did not finish';
  return plainPage(
    title,
    html`<p>You can close this page and return to the app, or <a href="/connectors?workspace=${workspace_id}">go on in the browser</a>.</p>`,
  );
}

const expired = () =>
  plainPage('This page has expired', html`<p>Start a new connection in Trellane.</p>`);
