import type { Mark } from '../page.ts';
import type { ProviderTab } from '../provider-tab.ts';
import { Refusal } from '../refusal.ts';
import type { Provider } from './index.ts';

const ACCOUNT = 'https://my.siteground.com';
const TOOLS = 'https://tools.siteground.com';

const DOMAIN = /(?:^|\s)((?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)+[a-z]{2,63})(?=\s|$)/g;
const control = 'a[href], button, [role=button], [role=tab], [role=menuitem]';
const named = (label: string, within?: Mark): Mark => ({
  selector: control,
  label,
  ...(within && { within }),
});
const literal = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
const word = (text: string) => `(^|\\s)${literal(text)}(\\s|$)`;

/** A website of a list, with the one control that leads to its tools. */
const card: Mark = { selector: ':is(article, tr, li):has(a, button)', text: 'Site Tools' };
const shownTab = (label: string): Mark => ({ selector: '[role=tab][aria-selected=true]', label });

const accountMarks = {
  busy: { selector: '[aria-busy=true], [role=progressbar]' },
  owned: shownTab('^My Websites'),
  collaborations: shownTab('^Collaborations'),
  toOwned: { selector: 'nav a[href]', label: '^Websites$' },
  toCollaborations: {
    selector: '[role=tab]:not([aria-selected=true])',
    label: '^Collaborations',
  },
  next: { selector: ':is(a[href], button):not(:disabled, [aria-disabled=true])', label: '^Next' },
} satisfies Record<string, Mark>;

const credentials: Mark = { selector: 'dialog, [role=dialog]', text: 'SSH Credentials' };
const keyDialog: Mark = { selector: 'dialog, [role=dialog]', text: '^Public Key' };
const menu: Mark = { selector: '[role=menu]' };
const rowMenu = 'button[aria-haspopup]';
const importForm: Mark = { selector: 'form', text: 'Import' };

const toolsMarks = {
  devs: { selector: 'nav button[aria-expanded=false]', label: '^Devs$' },
  sshManager: { selector: 'nav a[href]', label: '^SSH Keys Manager$' },
  manager: { selector: 'h1, h2', text: '^SSH Keys Manager$' },
  credentials,
  keyDialog,
  menu,
  rowMenus: { selector: `tr ${rowMenu}` },
  sshCredentials: named('^SSH Credentials$', menu),
  publicKey: named('^Public Key$', menu),
  importTab: { selector: '[role=tab]:not([aria-selected=true])', label: '^Import$' },
  importForm,
} satisfies Record<string, Mark>;

const bannerOf = (target: string): Mark => ({ selector: 'header', text: word(target) });
const rowOf = (keyName: string): Mark => ({ selector: 'tr', text: word(keyName) });

async function inspectAccount(tab: ProviderTab) {
  const seen = await tab.count(accountMarks);
  const view =
    seen.owned === 1 ? 'owned' : seen.collaborations === 1 ? 'collaborations' : 'unknown';
  const cards = view === 'unknown' ? [] : await tab.act('texts', card);
  // What names several websites, or none, is no website's own card.
  const domains = cards.flatMap((text) => {
    const [found, ...others] = new Set([...text.matchAll(DOMAIN)].map(([, domain]) => domain));
    return found && !others.length ? [found] : [];
  });
  const offered = [
    ['websites', view !== 'owned' && seen.toOwned > 0],
    ['collaborations', view === 'owned' && seen.toCollaborations === 1],
    ['next-page', view !== 'unknown' && seen.next === 1],
  ] as const;
  return {
    signedIn: true,
    inList: view !== 'unknown',
    loading: seen.busy > 0,
    view,
    domains: [...new Set(domains)],
    actions: offered.flatMap(([action, isOffered]) => (isOffered ? [action] : [])),
  };
}

const SIGNED_OUT = {
  signedIn: false,
  inList: false,
  loading: false,
  view: 'unknown',
  domains: [],
  actions: [],
};

async function inspectTools(tab: ProviderTab, target: string, keyName: string) {
  const seen = await tab.count({
    ...toolsMarks,
    banner: bannerOf(target),
    ...(keyName && { row: rowOf(keyName) }),
  } as typeof toolsMarks & { banner: Mark; row: Mark });
  const isManager = seen.manager === 1;
  const hasKey = keyName !== '' && seen.row === 1;
  const isFree = isManager && !seen.menu && !seen.credentials && !seen.keyDialog;
  const offered = [
    ['close-credentials', seen.credentials === 1],
    ['devs', seen.devs === 1],
    ['ssh-manager', !isManager && seen.sshManager === 1],
    ['credentials-menu', isFree && seen.rowMenus > 0],
    ['ssh-credentials', seen.sshCredentials === 1],
    ['key-menu', isFree && hasKey],
    ['public-key', hasKey && seen.publicKey === 1],
    ['import-tab', isFree && keyName !== '' && !hasKey && seen.importTab === 1],
    ['install-key', isFree && keyName !== '' && !hasKey && seen.importForm === 1],
  ] as const;
  return {
    page: 'tools',
    signedIn: true,
    exactSite: seen.banner === 1,
    manager: isManager,
    keyPresent: hasKey,
    actions: offered.flatMap(([action, isOffered]) => (isOffered ? [action] : [])),
    ...(seen.credentials === 1 && { server: await serverIn(tab) }),
    ...(seen.keyDialog === 1 && {
      publicKey: await tab.act('read', { selector: 'textarea, code', within: keyDialog }),
    }),
  };
}

async function serverIn(tab: ProviderTab) {
  const value = (name: string) =>
    tab.act('read', {
      selector: 'td, dd, code',
      within: { selector: 'tr, dl > div', text: `^${name}`, within: credentials },
    });
  return {
    hostname: await value('Hostname'),
    username: await value('Username'),
    port: Number(await value('Port')),
  };
}

async function inspect(tab: ProviderTab, fields: Record<string, unknown>) {
  const target = String(fields.target ?? '');
  if (await tab.asksToSignIn()) return { ...SIGNED_OUT, ...(target && { page: 'account' }) };
  if (!target) return inspectAccount(tab);
  if (await tab.isAt(TOOLS)) return inspectTools(tab, target, String(fields.keyName ?? ''));
  const { actions, domains, view, loading } = await inspectAccount(tab);
  const isListed = domains.includes(target);
  return {
    page: 'account',
    signedIn: true,
    view,
    domains,
    // A list that is still empty does not show yet whether the website is on it.
    actions: loading ? [] : [...(isListed ? ['site-tools'] : []), ...actions],
  };
}

function controlOf(action: string, target: string, keyName: string): Mark | undefined {
  switch (action) {
    case 'websites':
      return accountMarks.toOwned;
    case 'collaborations':
      return accountMarks.toCollaborations;
    case 'next-page':
      return accountMarks.next;
    case 'site-tools':
      return named('^Site Tools', { ...card, text: word(target) });
    case 'devs':
      return toolsMarks.devs;
    case 'ssh-manager':
      return toolsMarks.sshManager;
    case 'credentials-menu':
      return { selector: `tr:first-child ${rowMenu}` };
    case 'ssh-credentials':
      return toolsMarks.sshCredentials;
    case 'close-credentials':
      return named('^Close', credentials);
    case 'key-menu':
      return { selector: rowMenu, within: rowOf(keyName) };
    case 'public-key':
      return toolsMarks.publicKey;
    case 'import-tab':
      return toolsMarks.importTab;
    default:
      return undefined;
  }
}

/** The account's lists of websites, and the tools of the one whose server Trellane is let into. */
export const siteGround: Provider = {
  start: `${ACCOUNT}/websites/list`,
  pages: [`${ACCOUNT}/*`, `${TOOLS}/*`],
  signIn: ['https://login.siteground.com/*'],
  operations: {
    inspect,
    async 'siteground-act'(tab, fields) {
      const target = String(fields.target ?? '');
      const mark = controlOf(String(fields.action), target, String(fields.keyName ?? ''));
      if (!mark) throw new Refusal();
      const isInTools = await tab.isAt(TOOLS);
      await tab.act('press', mark, isInTools ? [[bannerOf(target), 1]] : []);
    },
    async 'siteground-install'(tab, { target, grant }) {
      const { keyName, publicKey } = Object(grant) as Record<string, unknown>;
      const field = (label: string): Mark => ({
        selector: 'input, textarea',
        label,
        within: importForm,
      });
      await tab.act('write', field('Key Name'), String(keyName));
      await tab.act('write', field('Public Key'), String(publicKey));
      await tab.act('press', named('^Import$', importForm), [
        [bannerOf(String(target)), 1],
        [rowOf(String(keyName)), 0],
      ]);
    },
  },
};
