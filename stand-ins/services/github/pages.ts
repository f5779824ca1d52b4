/*
 * Runs the sign-in and consent steps of an OAuth web application, and the page that picks which
 * repositories an App may use. The authorize form sends the browser back to `returnsTo` with a
 * code, and the token route trades that code, or a refresh token, for a new access from
 * `world.letIn`. Codes and sessions live in memory and end with the process, whereas consents,
 * accesses and installations belong to `records` and last once `save` has written them. The
 * repository pages share the session through `visitor`.
 */
import { randomBytes } from 'node:crypto';
import type { Context, Hono } from 'hono';
import { deleteCookie, getCookie, setCookie } from 'hono/cookie';
import { html } from 'hono/html';
import { page } from './page.ts';
import { addRepositoryPages } from './repository-pages.ts';
import type { GitHubWorld } from './world.ts';

const SESSION = 'github_session';

/** GitHub's pages for people: signing in, letting the App in, and choosing what it may use. */
export function addPages(app: Hono, world: GitHubWorld, returnsTo: string) {
  const { web, records, save } = world;
  // An account with `members` is an organisation, and nobody signs in as one.
  const people = records.accounts.filter(({ members }) => !members);
  /** What a code stands for. Each works once. */
  const codes = new Map<string, string>();
  const sessions = new Map<string, string>();
  // Without a cookie, or with one from before a restart, this gives undefined, which the routes
  // take as not signed in.
  const visitor = (context: Context) => sessions.get(getCookie(context, SESSION) ?? '');

  function signIn(context: Context, login: string) {
    const session = randomBytes(16).toString('hex');
    sessions.set(session, login);
    setCookie(context, SESSION, session, { httpOnly: true, path: '/' });
  }

  // Ties a new code to the login and sends the browser back with it. The `state` returns
  // unchanged, so that the client can match the answer to its own request.
  const letIn = (context: Context, login: string) => {
    const { state = '' } = context.req.query();
    const code = randomBytes(10).toString('hex');
    codes.set(code, login);
    return context.redirect(`${returnsTo}?${new URLSearchParams({ code, state })}`);
  };

  app.get('/login/oauth/authorize', (context) => {
    const { client_id: clientId, redirect_uri: asked } = context.req.query();
    if (clientId !== records.app.clientId) return context.notFound();
    // The address must match to the letter, and is compared before any redirect, so a wrong one
    // gets a 400 here instead of a code.
    if (asked !== returnsTo)
      return context.text('The redirect_uri is not associated with this application.', 400);
    const login = visitor(context);
    // Whoever has let an App in before is not asked again.
    if (login && records.authorized.includes(login)) return letIn(context, login);
    // The form has no action, so it posts to the same address with the same query, which is how
    // `state` reaches the POST route.
    return context.html(
      page(
        'Authorize Trellane',
        html`<p>Trellane asks to act on your behalf.</p>
          <form method="post">
            ${people.map(({ login, name }) => html`<button name="login" value="${login}">${name}, @${login}</button>`)}
            <button name="login" value="">Cancel</button>
          </form>`,
      ),
    );
  });

  app.post('/login/oauth/authorize', async (context) => {
    const login = String((await context.req.parseBody()).login);
    const { state = '' } = context.req.query();
    // Cancel sends an empty login. That matches nobody in `people`, so it ends as `access_denied`,
    // and so does an unknown login.
    if (!people.some((one) => one.login === login))
      return context.redirect(
        `${returnsTo}?${new URLSearchParams({ error: 'access_denied', state })}`,
      );
    signIn(context, login);
    if (!records.authorized.includes(login)) records.authorized.push(login);
    save();
    return letIn(context, login);
  });

  app.post('/login/oauth/access_token', async (context) => {
    const asked = (await context.req.json()) as Record<string, string>;
    // GitHub tells of a failure with a 200.
    const refuse = (error: string) =>
      context.json({ error, error_description: 'It is incorrect or expired.', error_uri: web });
    const { clientId, clientSecret } = records.app;
    if (asked.client_id !== clientId || asked.client_secret !== clientSecret)
      return refuse('incorrect_client_credentials');
    let login: string | undefined;
    if (asked.grant_type === 'refresh_token') {
      const former = records.accesses.find(({ refresh }) => refresh === asked.refresh_token);
      // An access may lack a `refresh`. Should the request lack its token too, undefined would
      // equal undefined and find such an access, so the found one must really have a refresh
      // token.
      if (!former?.refresh) return refuse('bad_refresh_token');
      login = former.login;
      // Removes the whole record: the old access token stops working together with its refresh
      // token, and a second try with either finds nothing.
      records.accesses = records.accesses.filter((one) => one !== former);
    } else {
      login = codes.get(asked.code ?? '');
      // The code goes before the checks, so it is used up even if the `redirect_uri` turns out
      // wrong.
      codes.delete(asked.code ?? '');
      if (!login || asked.redirect_uri !== returnsTo) return refuse('bad_verification_code');
    }
    const { token, refresh, endsAt } = world.letIn(login ?? '');
    // `endsAt` is in milliseconds and OAuth counts in seconds: an access made just now for eight
    // hours gives 28800.
    return context.json({
      access_token: token,
      expires_in: Math.round((endsAt - Date.now()) / 1000),
      refresh_token: refresh,
      refresh_token_expires_in: 15_897_600,
      scope: '',
      token_type: 'bearer',
    });
  });

  const INSTALL = `/github-apps/${records.app.slug}/installations/new`;
  app.get('/settings/installations/:id', (context) => context.redirect(INSTALL));
  app.get(INSTALL, (context) => {
    const login = visitor(context);
    if (!login) return context.redirect(`/login?${new URLSearchParams({ return_to: INSTALL })}`);
    // A person's own account and the organisations that list them as a member. Each gets a form of
    // its own below, with the account in a hidden field.
    const own = records.accounts.filter((one) => world.belongsTo(login, one.login));
    return context.html(
      page(
        'Where may Trellane work?',
        html`<p>You are signed in as @${login}.</p>
          ${own.map((account) => {
            const installation = records.installations.find((one) => one.account === account.login);
            const reached = installation ? world.repositoriesOf(installation) : [];
            return html`<form method="post">
              <h2>${account.login}</h2>
              <input type="hidden" name="account" value="${account.login}" />
              ${records.repositories
                .filter((one) => one.owner === account.login)
                .map(
                  (one) =>
                    html`<label><input type="checkbox" name="repository" value="${one.id}" ${reached.includes(one) ? 'checked' : ''} /> ${one.name}</label>`,
                )}
              <button name="choice" value="all">All repositories, also new ones</button>
              <button name="choice" value="selected">Only those with a tick</button>
              <button name="choice" value="none">None</button>
            </form>`;
          })}
          <form method="post"><button name="choice" value="leave">Sign out</button></form>`,
      ),
    );
  });
  app.post(INSTALL, async (context) => {
    // With `all`, several ticked boxes of the same name arrive as an array; without it, one value
    // alone would remain.
    const form = await context.req.parseBody({ all: true });
    // The sign-out form carries no `account`, so the block below is skipped and the redirect takes
    // the browser on without its cookie.
    if (form.choice === 'leave') deleteCookie(context, SESSION, { path: '/' });
    const login = visitor(context);
    const account = String(form.account ?? '');
    if (login && account && world.belongsTo(login, account)) {
      // No tick gives undefined, one a string and several an array. `flat` makes one list of them:
      // '90001' becomes [90001], and no tick becomes [].
      const chosen = [form.repository ?? []].flat().map(Number);
      const former = records.installations.find((one) => one.account === account);
      // A changed installation keeps its id, so accesses that name it still point to it. A new one
      // takes the next number from the counter that repositories use too.
      const id = former?.id ?? ++records.lastId;
      records.installations = records.installations.filter((one) => one !== former);
      // The former installation is already out of the list, so 'none' simply puts nothing back.
      if (form.choice !== 'none')
        records.installations.push({
          id,
          account,
          repositories: form.choice === 'all' ? 'all' : chosen,
        });
      save();
    }
    return context.redirect(INSTALL);
  });

  app.get('/login', (context) => context.html(whoAreYou(people)));
  app.post('/login', async (context) => {
    const login = String((await context.req.parseBody()).login);
    // An unknown login gets no session but the same redirect, and a page that needs a visitor then
    // asks again.
    if (people.some((one) => one.login === login)) signIn(context, login);
    const place = context.req.query('return_to') ?? '/new';
    // Keeps just the path: `/new?a=1` becomes `/new`.
    return context.redirect(new URL(place, web).pathname);
  });

  addRepositoryPages(app, world, visitor);
}

/**
 * This form posts to its own address too, so `return_to` stays in the query for the POST route.
 */
const whoAreYou = (people: readonly { login: string; name: string }[]) =>
  page(
    'Sign in',
    html`<form method="post">
      ${people.map(({ login, name }) => html`<button name="login" value="${login}">${name}, @${login}</button>`)}
    </form>`,
  );
