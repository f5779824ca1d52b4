/*
 * Plays a hosting provider in one Hono app: pages for a person who signs in, and an interface
 * under /action/ for programs that hold the token. The pages lead from accepting the terms to
 * making and showing that token; the interface lists and adds websites, sets SSH passwords and
 * edits DNS records. Terms, token, records and added websites are kept in a file, while folders
 * and passwords go to the servers object. Through the returned functions a caller can alter the
 * token page or have the answers to changes lost.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { type Context, Hono } from 'hono';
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

interface DnsRecord {
  id: number;
  zone: string;
  name: string;
  type: string;
  value: string;
}

/** The third domain's records are kept by somebody else. One record stands there twice, from an old import. */
const ZONES = ['lanternpress.example', 'tidemill.example'];
/**
 * Ids follow the position: 901 to 905 for the first zone, 906 to 910 for the second. The doubled
 * TXT record thus has two ids, 904 and 905, and either can be deleted alone.
 */
const RECORDS: readonly DnsRecord[] = ZONES.flatMap((zone) => [
  { zone, name: '@', type: 'A', value: '203.0.113.41' },
  { zone, name: 'www', type: 'CNAME', value: `${zone}.` },
  { zone, name: '@', type: 'MX', value: '10 mail.adm-hosting.example.' },
  { zone, name: '@', type: 'TXT', value: 'site-verification=4101' },
  { zone, name: '@', type: 'TXT', value: 'site-verification=4101' },
]).map((record, index) => ({ id: 901 + index, ...record }));

/** Somebody has added it: its folder is empty. */
interface AddedWebsite {
  id: number;
  account_id: number;
  host: string;
  path: string;
}

/** The account's pages, and the interface that its token opens. */
export function admTools({ folder, servers }: { folder: string; servers: Servers }) {
  // Every change to state needs a save after it. The lists are replaced and not altered in place,
  // which leaves RECORDS as it is.
  const { state, save } = kept(join(folder, 'adm-tools.json'), {
    acceptsTerms: false,
    token: '',
    records: RECORDS,
    added: [] as readonly AddedWebsite[],
  });
  const signIn = createSignIn({ provider: NAME, path: '/user/login/', home: '/' });
  // Leads from host to folder. An account without SSH gets no server, so its hosts are absent here
  // and are listed with a null path.
  const places = new Map(
    ADM_ACCOUNTS.flatMap(({ id, ssh, websites }) => {
      if (!ssh) return [];
      const placeOf = servers.add({
        username: ssh.login,
        hostname: ssh.host,
        port: ssh.port,
        takesKeys: id !== TAKES_NO_KEYS,
        websites,
        folderOf: websiteFolder,
      });
      return websites.map(({ host }) => [host, placeOf(host)] as const);
    }),
  );
  /** As an account looks whose pages have been made anew. */
  let isChanged = false;
  /** Whatever is changed is changed, and a page with this status comes in place of the answer. */
  let lostAnswers: 200 | 502 | undefined;

  /** The former one is of no use any more, unless it is given again. */
  function giveToken(token = randomBytes(24).toString('hex')): string {
    state.token = token;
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

  // Stands before the sign-in gate further down, so programs get a 401 in JSON and no redirect to
  // a login page.
  app.use('/action/*', async (context, next) => {
    const token = context.req.header('authorization')?.replace(/^Bearer /, '');
    // As long as no token has been given, every request is refused, whatever it sends.
    if (!state.token || token !== state.token)
      return context.json({ result: false, messages: { error: ['Unauthorized'] } }, 401);
    await next();
  });
  const answer = (response: object) => ({ result: true, response });
  app.post('/action/hosting/account/list/', (context) =>
    context.json(answer({ list: ADM_ACCOUNTS.map(({ id, name, ssh }) => ({ id, name, ssh })) })),
  );
  app.post('/action/hosting/site/list/', (context) =>
    context.json(answer({ list: [...websites(), ...state.added] })),
  );
  app.post('/action/hosting/account/ssh/password/', async (context) => {
    const { account_id, password } = await context.req.parseBody();
    // Form fields arrive as text, so the numeric ids are turned into text to be compared.
    const account = ADM_ACCOUNTS.find(({ id }) => String(id) === account_id);
    if (!account?.ssh || typeof password !== 'string')
      return context.json({ result: false, messages: { error: ['The service is off.'] } }, 400);
    servers.setPassword(account.ssh.login, password);
    // Answers directly and not through changed, so this answer is never among the lost ones.
    return context.json(answer({}));
  });
  app.post('/action/hosting/site/add/', async (context) => {
    const { account_id, host } = await context.req.parseBody();
    const account = ADM_ACCOUNTS.find(({ id }) => String(id) === account_id);
    // A new website is listed with its alias.
    const listed = `www.${host}`;
    const isKnown = [...websites(), ...state.added].some((known) => known.host === listed);
    if (!account?.ssh || typeof host !== 'string' || isKnown) return refuse(context);
    const path = servers.addFolder(account.ssh.login, websiteFolder(host));
    // Counts up from 990000. Nothing here removes an added website, so the length gives no id
    // twice, and the ids stay clear of the built-in ones, such as 410100.
    const id = 990_000 + state.added.length;
    state.added = [...state.added, { id, account_id: account.id, host: listed, path }];
    return changed(context, { id });
  });
  // A zone's id is its position plus one, which zoneOf takes back.
  app.post('/action/dns/list/', (context) =>
    context.json(answer({ list: ZONES.map((name, id) => ({ id: id + 1, name })) })),
  );
  app.post('/action/dns/record/list/', async (context) => {
    const zone = zoneOf(await context.req.parseBody());
    return zone
      ? context.json(answer({ list: state.records.filter((record) => record.zone === zone) }))
      : refuse(context);
  });
  app.post('/action/dns/record/add/', async (context) => {
    const { name, type, value, ...sent } = await context.req.parseBody();
    const zone = zoneOf(sent);
    // The type is not compared: a record with the same zone, name and value counts as known even
    // if its type differs.
    const isKnown = state.records.some(
      (record) => record.zone === zone && record.name === name && record.value === value,
    );
    if (!zone || isKnown) return refuse(context);
    // One above the highest id, so 911 after the first ten. The 900 makes an empty list start at
    // 901 again.
    const id = Math.max(900, ...state.records.map((record) => record.id)) + 1;
    const record = { id, zone, name: String(name), type: String(type), value: String(value) };
    state.records = [...state.records, record];
    return changed(context, { id });
  });
  app.post('/action/dns/record/delete/', async (context) => {
    const { record_id } = await context.req.parseBody();
    const others = state.records.filter(({ id }) => String(id) !== record_id);
    // Equal lengths mean that no record had this id, so nothing is saved and the request is
    // refused.
    if (others.length === state.records.length) return refuse(context);
    state.records = others;
    return changed(context, {});
  });

  // A missing, malformed or unknown id gives undefined, and the callers refuse it. “1” leads to
  // the first zone, “3” to none.
  const zoneOf = ({ domain_id }: Record<string, unknown>) => ZONES[Number(domain_id) - 1];
  // Ids are made from the account and the position: the second website of 4101 gets 410101.
  // Reordering the websites would therefore change them.
  const websites = () =>
    ADM_ACCOUNTS.flatMap(({ id: account_id, websites }) =>
      websites.map(({ host }, index) => ({
        id: account_id * 100 + index,
        account_id,
        host,
        path: places.get(host) ?? null,
      })),
    );
  const refuse = (context: Context) =>
    context.json({ result: false, messages: { error: ['This cannot be done.'] } }, 400);
  // Saves before it looks at lostAnswers, so the change holds even if the caller only sees “Try
  // again”. Sending the same addition again is then refused as known, and with status 200 only the
  // body shows that something went wrong.
  function changed(context: Context, response: object) {
    save();
    return lostAnswers ? context.text('Try again', lostAnswers) : context.json(answer(response));
  }

  // Guards only what is registered after it. The /action/ handlers have answered by then, and the
  // sign-in pages are added at the start so that the redirect does not lead back here.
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

  // The steps build on each other: terms, then token, then the field with it. Until “show” is in
  // the address the field holds 32 asterisks, whatever the token's length.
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
    // Affects the token page alone; the interface goes on taking the same token.
    changePages(changed: boolean) {
      isChanged = changed;
    },
    // Called without a status, it brings the ordinary answers back.
    loseAnswers(status?: 200 | 502) {
      lostAnswers = status;
    },
    // A function, because each change puts a new list into state and an array handed out once
    // would grow stale.
    records: () => state.records,
    giveToken,
  };
}

const websiteFolder = (host: string) => `${host.replace(/^www\./, '')}/www`;
