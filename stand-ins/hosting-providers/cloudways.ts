/*
 * Builds two Hono apps over one token list: pages behind a sign-in where tokens are created, and a
 * JSON interface that checks them. Tokens are kept in cloudways.json and outlast a restart, while
 * sessions and the isApiOff switch live in memory. Building the apps first registers each
 * application's account with the shared servers, through which the application pages then read and
 * add SSH keys. A token from the form and one from giveToken pass the same check on a request:
 * known value, not expired, endpoint granted.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { Hono } from 'hono';
import { html } from 'hono/html';
import { kept } from './kept.ts';
import { type Html, page } from './page.ts';
import type { HostedWebsite, Servers } from './servers.ts';
import { createSignIn } from './sign-in.ts';

const NAME = 'Cloudways';
/**
 * In milliseconds, 86,400,000, to match Date.now() when a token's expiry is worked out.
 */
const DAY = 24 * 60 * 60_000;
const SERVER = { id: 812, label: 'Studio server', host: 'studio.cloudways-server.example' };

interface Application extends HostedWebsite {
  id: number;
  /**
   * The account's username on the server, and so the name under which servers.keys and
   * servers.addKey find its keys.
   */
  login: string;
  /**
   * Answered as `allowed` by app/getAppSshPerms. The account on the server does not depend on it,
   * since servers.add gets no takesKeys here and uses its default of true.
   */
  takesSsh: boolean;
}

export const CLOUDWAYS_APPLICATIONS: readonly Application[] = [
  {
    id: 4005,
    login: 'fernfox',
    takesSsh: true,
    host: 'fernandfox.example',
    name: 'Fern & Fox',
    wordpress: '6.9.1',
  },
  {
    id: 512,
    login: 'saltpan',
    takesSsh: false,
    host: 'saltpan.example',
    name: 'Salt Pan',
    wordpress: '6.8.3',
  },
];

/** Every limited token has the first ten. */
const LISTS = [
  ...['apps', 'backup-frequencies', 'countries', 'monitor_durations', 'monitor_targets'],
  ...['packages', 'providers', 'regions', 'server_sizes', 'settings'],
];
/**
 * Offered unticked in the form. Each text must equal what the interface builds from a request,
 * method and path with {appId} for the number, or the grant matches nothing.
 */
const OTHERS = [
  ...['GET app/creds', 'GET apps/flexible', 'GET app/{appId}', 'GET app/getAppSshPerms'],
  ...['POST app/manage/restore', 'DELETE app/{appId}'],
];

interface Token {
  value: string;
  name: string;
  /**
   * Milliseconds since the epoch, compared with Date.now() on each request.
   */
  expires: number;
  /**
   * Either holds 'all', or entries such as 'GET app/{appId}'.
   */
  endpoints: string[];
}

/** The account's pages, its interface, and the applications' server. */
export function cloudways({ folder, servers }: { folder: string; servers: Servers }) {
  // Read the tokens through state.tokens each time: withdrawTokens puts a new array there.
  const { state, save } = kept<{ tokens: Token[] }>(join(folder, 'cloudways.json'), { tokens: [] });
  const signIn = createSignIn({ provider: NAME, path: '/login', home: '/' });
  for (const { login, ...website } of CLOUDWAYS_APPLICATIONS)
    servers.add({
      username: login,
      hostname: SERVER.host,
      port: 22,
      websites: [website],
      // One fixed folder is enough because each account has a single website and a home of its
      // own.
      folderOf: () => 'public_html',
    });
  /** As for a colleague whom the account's owner has not let in. */
  let isApiOff = false;

  // Saves before it returns, so a token that a caller holds is already on disk. 24 random bytes
  // give 32 base64url characters, and days = 7 sets the expiry 604,800,000 ms from now.
  function giveToken(endpoints: string[], name = 'token', days = 1): string {
    const value = randomBytes(24).toString('base64url');
    state.tokens.push({ value, name, expires: Date.now() + days * DAY, endpoints });
    save();
    return value;
  }

  const app = new Hono();
  // Must come before the guard below. Hono runs handlers in the order they were added, so /login
  // answers first; added later, it would be redirected to itself without end.
  signIn.pages(app);
  // Reads isApiOff at each rendering, so a switch shows on the next page loaded: the menu entry is
  // then plain text instead of a link.
  const shown = (title: string, content: Html) =>
    page(
      NAME,
      title,
      html`<header>
          <a href="/">Applications</a>
          <button type="button" aria-expanded="false" onclick="menu.hidden = !menu.hidden">My Profile</button>
          <div id="menu" role="menu" hidden>
            <a role="menuitem" href="/account">Account Settings</a>
            ${isApiOff ? html`<span role="menuitem" aria-disabled="true">API Integration</span>` : html`<a role="menuitem" href="/api">API Integration</a>`}
          </div>
        </header>
        <main>${content}</main>`,
    );

  app.use(async (context, next) => {
    if (!signIn.isSignedIn(context)) return context.redirect('/login');
    await next();
  });
  app.get('/', (context) =>
    context.html(
      shown(
        'Applications',
        html`<h1>Applications</h1>
          <ul>${CLOUDWAYS_APPLICATIONS.map(({ id, name }) => html`<li><a href="/apps/${id}">${name}</a></li>`)}</ul>`,
      ),
    ),
  );
  app.get('/apps/:id', (context) => {
    // Compared as text, so that only the exact form matches: '512' finds Salt Pan, '0512' finds
    // nothing.
    const found = CLOUDWAYS_APPLICATIONS.find(({ id }) => String(id) === context.req.param('id'));
    if (!found) return context.notFound();
    return context.html(
      shown(
        found.name,
        html`<h1>${found.name}</h1>
          <p>Public IP: <code>${SERVER.host}</code>, username: <code>${found.login}</code>, port 22</p>
          <form method="post"><label>SSH key <textarea name="key" required></textarea></label><button>Add key</button></form>
          <ul>${servers.keys(found.login).map((key) => html`<li><code>${key}</code></li>`)}</ul>`,
      ),
    );
  });
  app.post('/apps/:id', async (context) => {
    const found = CLOUDWAYS_APPLICATIONS.find(({ id }) => String(id) === context.req.param('id'));
    const { key } = await context.req.parseBody();
    // An unknown application or a key that is not text is passed over silently. The redirect
    // follows in either case, and makes a reload repeat the GET and not the import.
    if (found && typeof key === 'string') servers.addKey(found.login, key);
    return context.redirect(context.req.path);
  });
  app.get('/api', (context) =>
    context.html(
      shown(
        'API Integration',
        html`<h1>API Integration</h1>
          <ul>${state.tokens.map(({ name }) => html`<li>${name}</li>`)}</ul>
          ${context.req.query('new') ? tokenForm() : html`<a href="/api?new=1">Create Token</a>`}`,
      ),
    ),
  );
  app.post('/api', async (context) => {
    // Read as FormData because the ticked boxes all share the name `endpoint`; getAll returns each
    // of them. With full access the boxes are ignored and the token gets just 'all'.
    const sent = await context.req.formData();
    const token = giveToken(
      sent.get('access') === 'full' ? ['all'] : sent.getAll('endpoint').map(String),
      String(sent.get('name')),
      Number(sent.get('days')),
    );
    // The only page that shows the value; the list under GET /api has names alone.
    return context.html(
      shown(
        'API Integration',
        html`<h1>API Integration</h1>
          <section><p>Your token has been created. It is shown only once.</p><input readonly aria-label="Token" value="${token}" /></section>`,
      ),
    );
  });

  const api = new Hono();
  // Runs before each route below. An unknown or expired token gets 401, a valid one without the
  // endpoint gets 403, so a caller can tell the two apart.
  api.use('/api/v2/*', async (context, next) => {
    // Without the header this is undefined, which equals no stored value.
    const given = context.req.header('authorization')?.replace(/^Bearer /, '');
    const token = state.tokens.find(({ value }) => value === given);
    if (!token || token.expires < Date.now()) return context.json({ error: 'unauthorized' }, 401);
    // Brings the path into the form in which endpoints are granted: '/api/v2/app/4005' becomes
    // 'app/4005' and then 'app/{appId}'. Only digits are replaced, so 'app/getAppSshPerms' keeps
    // its own name.
    const path = context.req.path.replace('/api/v2/', '').replace(/^app\/\d+$/, 'app/{appId}');
    const asked = `${context.req.method} ${path}`;
    if (!token.endpoints.includes('all') && !token.endpoints.includes(asked))
      return context.json({ error: 'forbidden' }, 403);
    await next();
  });
  const record = ({ id, name, host, login }: Application) => ({
    id,
    server_id: SERVER.id,
    label: name,
    server_label: SERVER.label,
    server_fqdn: SERVER.host,
    cname: host,
    application: 'wordpress',
    sys_user: login,
  });
  // Listed first among the applications though it is no WordPress, so a reader of the list has to
  // look at `application`. It is in the list only: asking for app/77 answers 404.
  const mailServer = { id: 77, server_id: SERVER.id, label: 'Mail', application: 'phpstack' };
  api.get('/api/v2/apps/flexible', (context) =>
    context.json({ apps: [mailServer, ...CLOUDWAYS_APPLICATIONS.map(record)] }),
  );
  // Has to stay above app/:id, which would otherwise take 'getAppSshPerms' for an id and answer
  // 404.
  api.get('/api/v2/app/getAppSshPerms', (context) => {
    const found = CLOUDWAYS_APPLICATIONS.find(
      ({ id }) => String(id) === context.req.query('app_id'),
    );
    return found ? context.json({ allowed: found.takesSsh }) : context.json({}, 404);
  });
  api.get('/api/v2/app/:id', (context) => {
    const found = CLOUDWAYS_APPLICATIONS.find(({ id }) => String(id) === context.req.param('id'));
    return found ? context.json({ app: record(found) }) : context.json({}, 404);
  });

  return {
    apps: { 'platform.cloudways.com': app, 'api.cloudways.com': api },
    signIn,
    giveToken,
    // A function, since an array handed out once would go stale after withdrawTokens.
    tokens: () => state.tokens,
    withdrawTokens() {
      state.tokens = [];
      save();
    },
    turnApiOff(off: boolean) {
      isApiOff = off;
    },
  };
}

/**
 * A required box is held ticked by cancelling its click. Disabling it would leave it out of the
 * sent form, and the token would lack that endpoint. The label shows 'GET /apps' while the value
 * stays 'GET apps'.
 */
const endpoint = (name: string, isAlways: boolean) => html`<label>
  <input type="checkbox" name="endpoint" value="${name}" ${isAlways ? html`checked onclick="return false"` : ''} />
  ${name.replace(' ', ' /')}
</label>`;

/**
 * The first option, 365 days, is the one preselected. LISTS holds bare paths, so 'GET ' is added
 * here; OTHERS already carries its methods.
 */
const tokenForm = () => html`<form method="post" action="/api">
  <label>Token Name <input type="text" name="name" required /></label>
  <label>Expiry <select name="days">
    ${[365, 30, 7, 1].map((days) => html`<option value="${days}">${days} ${days === 1 ? 'day' : 'days'}</option>`)}
  </select></label>
  <label><input type="radio" name="access" value="full" checked /> Full Access</label>
  <label><input type="radio" name="access" value="limited" /> Limited Access</label>
  <fieldset>${LISTS.map((path) => endpoint(`GET ${path}`, true))}${OTHERS.map((path) => endpoint(path, false))}</fieldset>
  <button>Create Token</button>
</form>`;
