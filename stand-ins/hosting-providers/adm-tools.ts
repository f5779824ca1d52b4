import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { Hono } from 'hono';
import { html } from 'hono/html';
import { kept } from './kept.ts';
import { type Html, page } from './page.ts';
import type { HostedWebsite, Servers } from './servers.ts';
import { createSignIn } from './sign-in.ts';

const NAME = 'ADM Tools';

interface HostingAccount {
  id: number;
  name: string;
  /** None where the service is not paid for. */
  ssh?: { host: string; port: number; login: string };
  websites: readonly HostedWebsite[];
}

/** Two accounts that can be worked on, of which one takes no keys, and one that is not paid for. */
export const ADM_ACCOUNTS: readonly HostingAccount[] = [
  {
    id: 4101,
    name: 'studio',
    ssh: { host: 'studio.adm-hosting.example', port: 22, login: 'studio4101' },
    websites: [
      { host: 'www.lanternpress.example', name: 'Lantern Press', wordpress: '6.9.1' },
      { host: 'tidemill.example', name: 'Tide Mill', wordpress: '6.8.3' },
    ],
  },
  {
    id: 4102,
    name: 'old-client',
    ssh: { host: 'old.adm-hosting.example', port: 22, login: 'old4102' },
    websites: [{ host: 'oldharbor.example', name: 'Old Harbor', wordpress: '6.7.2' }],
  },
  {
    id: 4103,
    name: 'unpaid',
    websites: [{ host: 'coldharbour.example', name: 'Cold Harbour', wordpress: '6.7.2' }],
  },
];
const TAKES_NO_KEYS = 4102;

/** The account's pages, and the interface that its token opens. */
export function admTools({ folder, servers }: { folder: string; servers: Servers }) {
  const { state, save } = kept(join(folder, 'adm-tools.json'), { acceptsTerms: false, token: '' });
  const signIn = createSignIn({ provider: NAME, path: '/user/login/', home: '/' });
  const places = new Map(
    ADM_ACCOUNTS.flatMap(({ id, ssh, websites }) => {
      if (!ssh) return [];
      const placeOf = servers.add({
        username: ssh.login,
        hostname: ssh.host,
        port: ssh.port,
        takesKeys: id !== TAKES_NO_KEYS,
        websites,
        folderOf: (host) => `${host.replace(/^www\./, '')}/www`,
      });
      return websites.map(({ host }) => [host, placeOf(host)] as const);
    }),
  );
  /** As an account looks whose pages have been made anew. */
  let isChanged = false;

  /** The former one is of no use any more. */
  function giveToken(): string {
    state.token = randomBytes(24).toString('hex');
    save();
    return state.token;
  }

  const app = new Hono();
  signIn.pages(app);
  const shown = (title: string, content: Html) =>
    page(
      NAME,
      title,
      html`<nav><a href="/">Services</a> <a href="/user/billing/">Billing</a> <a href="/user/api/">API</a></nav>
        <main>${content}</main>`,
    );

  app.use('/action/*', async (context, next) => {
    const token = context.req.header('authorization')?.replace(/^Bearer /, '');
    if (!state.token || token !== state.token)
      return context.json({ result: false, messages: { error: ['Unauthorized'] } }, 401);
    await next();
  });
  const answer = (response: object) => ({ result: true, response });
  app.post('/action/hosting/account/list/', (context) =>
    context.json(answer({ list: ADM_ACCOUNTS.map(({ id, name, ssh }) => ({ id, name, ssh })) })),
  );
  app.post('/action/hosting/site/list/', (context) =>
    context.json(
      answer({
        list: ADM_ACCOUNTS.flatMap(({ id: account_id, websites }) =>
          websites.map(({ host }, index) => ({
            id: account_id * 100 + index,
            account_id,
            host,
            path: places.get(host) ?? null,
          })),
        ),
      }),
    ),
  );
  app.post('/action/hosting/account/ssh/password/', async (context) => {
    const { account_id, password } = await context.req.parseBody();
    const account = ADM_ACCOUNTS.find(({ id }) => String(id) === account_id);
    if (!account?.ssh || typeof password !== 'string')
      return context.json({ result: false, messages: { error: ['The service is off.'] } }, 400);
    servers.setPassword(account.ssh.login, password);
    return context.json(answer({}));
  });

  app.use(async (context, next) => {
    if (!signIn.isSignedIn(context)) return context.redirect('/user/login/');
    await next();
  });
  app.get('/', (context) =>
    context.html(
      shown(
        'Services',
        html`<h1>Services</h1>
          <ul>${ADM_ACCOUNTS.map(({ name }) => html`<li>${name}</li>`)}</ul>`,
      ),
    ),
  );
  app.get('/user/api/', (context) =>
    context.html(
      shown(
        'API',
        isChanged
          ? html`<h1>API 2.0</h1><button>Continue</button>`
          : apiPage(context.req.query('show')),
      ),
    ),
  );
  app.post('/user/api/terms/', (context) => {
    state.acceptsTerms = true;
    save();
    return context.redirect('/user/api/');
  });
  app.post('/user/api/token/', (context) => {
    giveToken();
    return context.redirect('/user/api/');
  });

  function apiPage(show: string | undefined): Html {
    const content = !state.acceptsTerms
      ? html`<form method="post" action="/user/api/terms/">
          <p>Read the terms of use first.</p><button>Accept the terms</button>
        </form>`
      : !state.token
        ? html`<form method="post" action="/user/api/token/"><button>Activate token</button></form>`
        : html`<input readonly aria-label="Token" value="${show ? state.token : '*'.repeat(32)}" />
            ${show ? '' : html`<a href="?show=1">Show</a>`}`;
    return html`<h1>API</h1><section><h2>API token</h2>${content}</section>`;
  }

  return {
    apps: { 'adm.tools': app },
    signIn,
    changePages(changed: boolean) {
      isChanged = changed;
    },
    giveToken,
  };
}
