/*
 * Builds three Hono apps, for sign-in, the list of websites and the tools of each website, joined
 * by one cookie over siteground.com. Names and texts of SSH keys are held in memory per website
 * for the pages to show; an import also writes the key to the server, which is what makes it work
 * there. The list arrives behind a loading sign and in pages, and a switch can replace its cards
 * with another screen.
 */
import { Hono } from 'hono';
import { html } from 'hono/html';
import { type Html, page } from './page.ts';
import type { HostedWebsite, Servers } from './servers.ts';
import { createSignIn } from './sign-in.ts';

const NAME = 'SiteGround';
const LOGIN = 'https://login.siteground.com/';
const LIST = 'https://my.siteground.com/websites/list';
const PORT = 18_765;
/**
 * Websites on one page of a list. The three own ones fill page 1 with two and leave one for page
 * 2, while the shared one fits on a single page.
 */
const PAGE = 2;
/**
 * Shown in the keys manager only. It is not passed to servers.addKey, so it is not among the
 * server's authorised keys.
 */
const KEY =
  'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIJRk5Yk0uQ0yV0cQkq0n1m7Yb7cW4m4nJ1m0xQ2l8Q7d laptop';

interface Website extends HostedWebsite {
  username: string;
  /** Somebody else's, who shares it. */
  isShared?: true;
  /** Shared without the right to sign in to its server. */
  hasNoSsh?: true;
}

export const SITEGROUND_WEBSITES: readonly Website[] = [
  { host: 'pebbleyard.example', name: 'Pebble Yard', wordpress: '6.9.1', username: 'u101-pebble' },
  { host: 'quayside.example', name: 'Quayside', wordpress: '6.9.1', username: 'u102-quay' },
  { host: 'rookery.example', name: 'Rookery', wordpress: '6.8.3', username: 'u103-rook' },
  {
    host: 'sharedbarn.example',
    name: 'Shared Barn',
    wordpress: '6.8.3',
    username: 'u207-barn',
    isShared: true,
    hasNoSsh: true,
  },
];

/** The account's lists, which fill slowly, and the tools of each website, in which keys are imported. */
export function siteGround({ servers }: { servers: Servers }) {
  const signIn = createSignIn({ provider: NAME, path: '/', home: LIST, domain: 'siteground.com' });
  /** Every website has a key of its owner's already. */
  const keys = new Map(SITEGROUND_WEBSITES.map(({ host }) => [host, new Map([['laptop', KEY]])]));
  for (const website of SITEGROUND_WEBSITES)
    servers.add({
      username: website.username,
      hostname: `ssh.${website.host}`,
      port: PORT,
      websites: [website],
      // For quayside.example the folder is www/quayside.example/public_html in the account's home.
      folderOf: (host) => `www/${host}/public_html`,
    });
  let isChanged = false;

  const login = new Hono();
  signIn.pages(login);

  const account = new Hono();
  account.use(async (context, next) => {
    if (!signIn.isSignedIn(context)) return context.redirect(LOGIN);
    await next();
  });
  account.get('/websites/:list', (context) => {
    // Every other name in the address shows the account's own websites.
    const isShared = context.req.param('list') === 'collaborations';
    const number = Number(context.req.query('page') ?? 1);
    const all = SITEGROUND_WEBSITES.filter((website) => Boolean(website.isShared) === isShared);
    // Page 1 is slice(0, 2) and page 2 is slice(2, 4), which for the own websites leaves Rookery.
    // A page past the end is empty.
    const shown = all.slice((number - 1) * PAGE, number * PAGE);
    const tab = (path: string, label: string, isSelected: boolean) =>
      html`<a role="tab" aria-selected="${String(isSelected)}" href="/websites/${path}">${label}</a>`;
    const cards = shown.map(
      ({ host }) => html`<article>
        <h2>${host}</h2>
        <a target="_blank" href="https://tools.siteground.com/dashboard?site=${host}">Site Tools</a>
      </article>`,
    );
    // The cards sit in a template, which a browser does not render, until the script swaps them in
    // for the loading sign after 700 ms. Next is a link while more follow: on page 1 of the own
    // list 2 < 3 holds, on page 2 4 < 3 does not, and a disabled button takes its place. With
    // isChanged the cards give way to the tour, but Next stays.
    return context.html(
      page(
        NAME,
        'Websites',
        html`<nav><a href="/websites/list">Websites</a> <a href="/billing">Billing</a></nav>
          <main>
            <div role="tablist">${tab('list', 'My Websites', !isShared)} ${tab('collaborations', 'Collaborations', isShared)}</div>
            <p id="loading" role="progressbar">Loading</p>
            <template>${isChanged ? html`<p>Our new dashboard</p><button>Start the tour</button>` : cards}
              ${number * PAGE < all.length ? html`<a href="?page=${number + 1}">Next</a>` : html`<button disabled>Next</button>`}</template>
          </main>
          <script>
            setTimeout(() => {
              loading.replaceWith(document.querySelector('template').content);
            }, 700);
          </script>`,
      ),
    );
  });

  const tools = new Hono();
  tools.use(async (context, next) => {
    if (!signIn.isSignedIn(context)) return context.redirect(LOGIN);
    await next();
  });
  // Without SSH the Devs button and its link are left out of the page altogether, not just hidden.
  // Otherwise the link is there from the start but stays hidden until Devs is clicked.
  const inTools = ({ host, hasNoSsh }: Website, title: string, content: Html) =>
    page(
      NAME,
      title,
      html`<header><strong>${host}</strong></header>
        <nav>
          <a href="/dashboard?site=${host}">Dashboard</a>
          ${
            hasNoSsh
              ? ''
              : html`<button aria-expanded="false" onclick="this.ariaExpanded = true; devs.hidden = false">Devs</button>
            <div id="devs" hidden><a href="/ssh?site=${host}">SSH Keys Manager</a></div>`
          }
        </nav>
        <main>${content}</main>`,
    );
  const siteOf = (host: string | undefined) =>
    SITEGROUND_WEBSITES.find((website) => website.host === host);
  tools.get('/dashboard', (context) => {
    const site = siteOf(context.req.query('site'));
    if (!site) return context.notFound();
    return context.html(inTools(site, 'Dashboard', html`<h1>Dashboard</h1>`));
  });
  tools.get('/ssh', (context) => {
    const site = siteOf(context.req.query('site'));
    // The missing link is not the only barrier: the address itself answers 404 too, just as for an
    // unknown website.
    if (!site || site.hasNoSsh) return context.notFound();
    return context.html(inTools(site, 'SSH Keys Manager', keysPage(site)));
  });
  tools.post('/ssh', async (context) => {
    const site = siteOf(context.req.query('site'));
    const { name, key } = await context.req.parseBody();
    // Undefined for an unknown website, so the check below covers that case and `site` is certain
    // to exist after it.
    const own = site && keys.get(site.host);
    // A name can be used once per website. 'laptop' is therefore refused from the start, and no
    // import replaces an earlier key.
    if (!own || typeof name !== 'string' || typeof key !== 'string' || own.has(name))
      return context.text('This key cannot be imported.', 400);
    // Both places are needed: the map feeds the table on the page, and the server's file is what
    // signing in depends on.
    own.set(name, key);
    servers.addKey(site.username, key);
    return context.redirect(`/ssh?site=${site.host}`);
  });

  // The script reaches elements by their ids as global names (create, imported, credentials,
  // publicKey, shownKey), so renaming an id means renaming its uses. One Public Key dialog serves
  // all rows: each button carries its key in data-key and copies it into the dialog before opening
  // it. A row's menu is hidden until its Actions button is clicked, and `show` hides it again.
  const keysPage = ({ host, username }: Website) => html`<h1>SSH Keys Manager</h1>
    <div role="tablist">
      <button role="tab" aria-selected="true" onclick="choose(this, create)">Create</button>
      <button role="tab" aria-selected="false" onclick="choose(this, imported)">Import</button>
    </div>
    <div id="create"><button>Generate</button></div>
    <form id="imported" method="post" hidden>
      <p>Import an existing key</p>
      <label>Key Name <input name="name" required /></label>
      <label>Public Key <textarea name="key" required></textarea></label>
      <button>Import</button>
    </form>
    <table><tbody>
      ${[...(keys.get(host) ?? [])].map(
        ([name, key]) => html`<tr>
          <td>${name}</td>
          <td><button aria-haspopup="menu" aria-label="Actions" onclick="openMenu(this)">⋮</button>
            <div role="menu" hidden>
              <button role="menuitem" onclick="show(this, credentials)">SSH Credentials</button>
              <button role="menuitem" data-key="${key}" onclick="shownKey.textContent = this.dataset.key; show(this, publicKey)">Public Key</button>
              <button role="menuitem">Delete</button>
            </div></td>
        </tr>`,
      )}
    </tbody></table>
    <dialog id="credentials"><h2>SSH Credentials</h2>
      <dl><div><dt>Hostname</dt><dd>ssh.${host}</dd></div><div><dt>Username</dt><dd>${username}</dd></div><div><dt>Port</dt><dd>${PORT}</dd></div></dl>
      <button onclick="credentials.close()">Close</button></dialog>
    <dialog id="publicKey"><h2>Public Key</h2><textarea id="shownKey" readonly></textarea>
      <button onclick="publicKey.close()">Close</button></dialog>
    <script>
      const choose = (tab, panel) => {
        for (const other of tab.parentElement.children) other.ariaSelected = other === tab;
        create.hidden = panel !== create;
        imported.hidden = panel !== imported;
      };
      const openMenu = (button) => { button.nextElementSibling.hidden = false; };
      const show = (item, dialog) => { item.parentElement.hidden = true; dialog.showModal(); };
    </script>`;

  return {
    apps: {
      'login.siteground.com': login,
      'my.siteground.com': account,
      'tools.siteground.com': tools,
    },
    signIn,
    // Names only, including 'laptop'. An unknown host gives an empty list.
    keysOf: (host: string) => [...(keys.get(host)?.keys() ?? [])],
    // Takes effect the next time a list is loaded.
    changePages(changed: boolean) {
      isChanged = changed;
    },
  };
}
