/*
 * Builds four Hono apps for four hosts: sign-in, account, hosting and cPanel. The first three
 * share one cookie session over godaddy.com, while cPanel recognises an account by the session
 * name in its path, which the hosting app hands out on the way there. An SSH key takes two calls
 * in cPanel: importkey stores it under a name in memory, and authkey then writes it to the server.
 * Only that second step lets the key open the account.
 */
import { randomInt } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { html } from 'hono/html';
import { HTTPException } from 'hono/http-exception';
import { type Html, page } from './page.ts';
import type { HostedWebsite, Servers } from './servers.ts';
import { createSignIn } from './sign-in.ts';

const NAME = 'GoDaddy';
const ACCOUNT = 'https://account.godaddy.com';
const HOSTING = 'https://host.godaddy.com';
const CPANEL = 'p3plcpnl0917.prod.phx3.secureserver.net';
const CPANEL_PORT = 2083;

interface Account extends HostedWebsite {
  username: string;
  /** A client's, who has given access to it. */
  isDelegated?: true;
}

export const GODADDY_WEBSITES: readonly Account[] = [
  { host: 'willowpost.example', name: 'Willow Post', wordpress: '6.9.1', username: 'willowpost' },
  {
    host: 'maplesmile.example',
    name: 'Maple Smile',
    wordpress: '6.8.3',
    username: 'maplesmile',
    isDelegated: true,
  },
];

/** The account with its own and its clients' products, and the cPanel of each. */
export function goDaddy({ servers }: { servers: Servers }) {
  // The domain makes the cookie set on the sso host count on the account and hosting hosts too.
  const signIn = createSignIn({
    provider: NAME,
    path: '/login',
    home: `${ACCOUNT}/products`,
    domain: 'godaddy.com',
  });
  // From the name in a cPanel address to its account, filled by /cpanel/:host. It is in memory, so
  // a restart ends these sessions.
  const sessions = new Map<string, Account>();
  // By username, then by key name, with the key's text as the value. Being in here does not yet
  // authorise a key.
  const keys = new Map<string, Map<string, string>>();
  // By host, where the website's files lie. The same pass registers each account with the servers
  // and gives it an empty set of keys.
  const folders = new Map(
    GODADDY_WEBSITES.map((website) => {
      const placeOf = servers.add({
        username: website.username,
        hostname: CPANEL,
        port: 22,
        websites: [website],
        folderOf: () => 'public_html',
      });
      keys.set(website.username, new Map());
      return [website.host, placeOf(website.host)];
    }),
  );

  const login = new Hono();
  signIn.pages(login);
  // Makes a new app with the guard already in front, so routes added to it later need a sign-in.
  // The login app must not be made this way, or its form would redirect to itself.
  const signedIn = () => {
    const app = new Hono();
    app.use(async (context, next) => {
      if (!signIn.isSignedIn(context)) return context.redirect('https://sso.godaddy.com/login');
      await next();
    });
    return app;
  };
  const shown = (title: string, content: Html) =>
    page(
      NAME,
      title,
      html`<nav><a href="${ACCOUNT}/products">My Products</a> <a href="${ACCOUNT}/access">Delegate Access</a></nav>
        <main><h1>${title}</h1>${content}</main>`,
    );

  const account = signedIn();
  // Boolean turns a missing isDelegated into false. Compared directly, undefined would equal
  // neither value, and the account's own websites would be in no list.
  const listed = (isDelegated: boolean) =>
    GODADDY_WEBSITES.filter((website) => Boolean(website.isDelegated) === isDelegated).map(
      ({ host }) => html`<article><h2>Web Hosting · ${host}</h2>
        <a target="_blank" href="${HOSTING}/hosting/${host}">Manage ${host}</a></article>`,
    );
  account.get('/products', (context) =>
    context.html(shown('My Products', html`${listed(false)}<a href="/renew">Renew all</a>`)),
  );
  account.get('/access', (context) =>
    context.html(
      shown('Delegate Access', html`<p>Accounts that you can access</p>${listed(true)}`),
    ),
  );

  const hosting = signedIn();
  hosting.get('/hosting/:host', (context) => {
    const host = context.req.param('host');
    return context.html(
      shown(`Hosting of ${host}`, html`<a target="_blank" href="/cpanel/${host}">cPanel Admin</a>`),
    );
  });
  hosting.get('/cpanel/:host', (context) => {
    const found = GODADDY_WEBSITES.find(({ host }) => host === context.req.param('host'));
    if (!found) return context.notFound();
    // The upper bound is exclusive, so the number has exactly ten digits, from 1000000000 to
    // 9999999999.
    const session = `cpsess${randomInt(1e9, 1e10)}`;
    sessions.set(session, found);
    return context.redirect(`https://${CPANEL}:${CPANEL_PORT}/${session}/frontend/index.html`);
  });

  const cpanel = new Hono();
  // Throws instead of returning nothing, so the cPanel routes can use the account without a check;
  // Hono turns the exception into a 401 answer.
  const ownerOf = (context: Context) => {
    const own = sessions.get(context.req.param('session') ?? '');
    if (!own) throw new HTTPException(401, { message: 'The session has expired.' });
    return own;
  };
  cpanel.get('/:session/frontend/*', (context) =>
    context.html(
      page('cPanel', 'Tools', html`<h1>Tools</h1><p>Domain: ${ownerOf(context).host}</p>`),
    ),
  );
  cpanel.get('/:session/execute/DomainInfo/single_domain_data', (context) => {
    const { host, username } = ownerOf(context);
    // A failure is told in the body, as status 0, while the HTTP status stays 200. A session
    // answers for its own account's domain alone.
    if (context.req.query('domain') !== host)
      return context.json({ status: 0, errors: ['The domain does not exist.'], data: null });
    const documentroot = folders.get(host);
    return context.json({ status: 1, data: { domain: host, user: username, documentroot } });
  });
  // One address for several functions, chosen by cpanel_jsonapi_func; the rest of the query holds
  // the fields of that function.
  cpanel.get('/:session/json-api/cpanel', (context) => {
    const { username } = ownerOf(context);
    const own = keys.get(username) ?? new Map<string, string>();
    const { cpanel_jsonapi_func: name, ...fields } = context.req.query();
    // The outcome is a number in the body, 1 or 0, and the HTTP status is 200 for both.
    const answer = (result: boolean, data: object[] = []) =>
      context.json({ cpanelresult: { event: { result: Number(result) }, data } });
    if (name === 'listkeys')
      return answer(
        true,
        [...own.keys()].map((key) => ({ name: key })),
      );
    if (name === 'importkey') {
      // A name that is taken gives result 0, and the key stored first stays.
      const isNew = fields.name !== undefined && !own.has(fields.name);
      if (isNew && fields.name) own.set(fields.name, fields.key ?? '');
      return answer(isNew);
    }
    // In authkey the field `key` holds the key's name, whereas in importkey it holds the text. A
    // function not handled above also ends here, with result 0.
    const key = own.get(fields.key ?? '');
    if (name !== 'authkey' || fields.action !== 'authorize' || !key) return answer(false);
    // addKey writes the trimmed key, so the comparison trims as well. Authorising the same key
    // twice leaves one line and answers 1 both times.
    if (!servers.keys(username).includes(key.trim())) servers.addKey(username, key);
    return answer(true);
  });

  return {
    apps: {
      'sso.godaddy.com': login,
      'account.godaddy.com': account,
      'host.godaddy.com': hosting,
      [`${CPANEL}:${CPANEL_PORT}`]: cpanel,
    },
    signIn,
    keysOf: (username: string) => [...(keys.get(username)?.keys() ?? [])],
  };
}
