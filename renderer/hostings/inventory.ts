/*
 * Joins what was found on a hosting with the workspace's own website records and gives the result
 * as sorted accounts. hostingInventory makes one Build object that the adding steps fill in turn:
 * findings first, then the records that no finding claimed, then websites observed in the browser.
 * The steps share its accounts and its set of taken records, so their order keeps a record from
 * being listed twice. The other exports draw on that list, or on the hosting itself, to say what
 * can be added and why nothing can.
 */
import type { Hosting, Website, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { addressIdentity } from '../../shared/website-address.ts';
import { t } from '../language/index.ts';
import { isLedByAi } from '../this-computer/index.ts';
import {
  addsWebsitesByAddress,
  hasHostingInventory,
  isCustomServerHosting,
  isListedByAccount,
  isListedInBrowser,
  isServerReady,
} from './kinds.ts';

type Server = WorkspaceSnapshot['hosting_servers'][number];

/** A website of a hosting: one that was found there, one of the workspace, or both. */
export interface InventoryWebsite {
  /**
   * Prefixed by origin, as in "discovered:1", "custom:c", "site:a" or "observed:shop.example", so
   * that ids from different sources can't collide.
   */
  id: string;
  hostname: string;
  url: string;
  /** The workspace's own record of it. */
  site?: Website | undefined;
  serverId?: string | undefined;
  /**
   * Each adding step has its own rule for this, and an observed website can overwrite it on an
   * existing row.
   */
  canConnect: boolean;
  /** As the provider's list names it. */
  discoveredId?: string;
  /** As an exploration of the server has found it. */
  customWebsiteId?: string;
  sitePath?: string | null;
  /** Its files have moved since it was connected. */
  rootChanged?: boolean;
  /** Guessed from the name of its folder. */
  inferredAddress?: boolean;
  /** The host name by which it is connected in the browser. */
  browserTarget?: string;
}

/** An account at the provider, or the hosting's one connection. */
export interface InventoryAccount {
  id: string;
  name: string;
  providerName?: string | undefined;
  servers: Server[];
  websites: InventoryWebsite[];
}

/**
 * The id of the account for whatever belongs to no provider account. Sorting relies on it to put
 * that account last.
 */
const CONNECTION = 'connection';

/** What lies on a hosting, by account: what was found there joined with the workspace's own websites. */
export function hostingInventory(hosting: Hosting, data: WorkspaceSnapshot): InventoryAccount[] {
  const ofHosting = ({ hosting_id }: { hosting_id: string }) => hosting_id === hosting.id;
  // A Map keeps the last entry for a key, so the list is reversed to let a website's first
  // environment win: of e1 and e2, e1 stays.
  const build: Build = {
    hosting,
    sites: data.sites.filter(ofHosting),
    servers: data.hosting_servers.filter(ofHosting),
    environments: new Map(
      data.site_environments
        .filter(ofHosting)
        .toReversed()
        .map((environment) => [environment.site_id, environment]),
    ),
    accounts: new Map(),
    taken: new Set(),
  };
  if (isListedByAccount(hosting)) addProviderAccounts(build);
  else if (isCustomServerHosting(hosting)) addExploredWebsites(build);
  // Has to follow the findings, which mark the records they claim, and precede the observed
  // websites, which look for rows that exist already.
  addOtherSites(build);
  if (!isListedByAccount(hosting)) addObservedWebsites(build);
  const byName = new Intl.Collator(undefined, { numeric: true });
  const byHost = new Intl.Collator();
  const accounts = [...build.accounts.values()];
  for (const { websites } of accounts)
    websites.sort((one, other) => byHost.compare(one.hostname, other.hostname));
  // The first difference is 1 or -1 when just one of the two is the connection's account, which
  // settles it; otherwise it is 0 and the names decide.
  return accounts.sort(
    (one, other) =>
      Number(one.id === CONNECTION) - Number(other.id === CONNECTION) ||
      byName.compare(one.name, other.name),
  );
}

interface Build {
  hosting: Hosting;
  sites: readonly Website[];
  servers: readonly Server[];
  /** By their website. */
  environments: ReadonlyMap<string, WorkspaceSnapshot['site_environments'][number]>;
  accounts: Map<string, InventoryAccount>;
  /** The workspace's websites that stand somewhere already. */
  taken: Set<Website>;
}

function accountOf({ accounts }: Build, id: string, name: string, providerName?: string) {
  // A known account is returned as it stands, and a name given later is ignored. Callers push into
  // its arrays directly.
  const known = accounts.get(id);
  if (known) return known;
  const account = { id, name, providerName, servers: [], websites: [] };
  accounts.set(id, account);
  return account;
}

const providerAccount = (build: Build, id: string, providerName?: string) =>
  accountOf(
    build,
    id,
    t('common.hostinginventoryHostingAccountTemplate63', { value1: id }),
    providerName,
  );

/**
 * Undefined for a missing record as well as for one without an environment; callers choose their
 * own fallback.
 */
const serverIdOf = ({ environments }: Build, site: Website | undefined) =>
  site && environments.get(site.id)?.server_id;

/** Hostings hold thousands of websites: each is looked up, not searched for. */
function groupedBy<Item>(items: readonly Item[], keysOf: (item: Item) => readonly string[]) {
  const groups = new Map<string, Item[]>();
  // The Set keeps an item that names a key twice from counting as two, which would make a unique
  // address look ambiguous. The groups are built once, and items added to the source later are not
  // found.
  for (const item of items)
    for (const key of new Set(keysOf(item))) {
      const group = groups.get(key);
      if (group) group.push(item);
      else groups.set(key, [item]);
    }
  return (key: string) => groups.get(key) ?? [];
}

/** The one website that matches, unless something else that was found has it already. */
function linked({ taken }: Build, matches: readonly Website[]) {
  const [site] = matches;
  // No match, several matches or a record already claimed give undefined. A success marks the
  // record, so that it can't be linked or listed again.
  if (matches.length !== 1 || !site || taken.has(site)) return;
  taken.add(site);
  return site;
}

function addProviderAccounts(build: Build) {
  const { hosting, sites, servers } = build;
  const { api } = hosting.connection;
  // The listed services come first because they carry the provider's names; accounts first met
  // through a server or website get none.
  for (const { id, name } of api?.services ?? []) providerAccount(build, id, name);
  for (const server of servers)
    if (server.provider_account_id)
      providerAccount(build, server.provider_account_id).servers.push(server);
  // Without a website list the accounts and servers remain, and the records are added by the later
  // step.
  if (!api?.websiteDiscoverySupported) return;
  const foundAt = groupedBy(api.websites, ({ url }) => [addressIdentity(url)]);
  // A record with a saved provider id is found by that id alone, never by its address. The "id "
  // prefix keeps ids and addresses apart in one index.
  const sitesOf = groupedBy(sites, ({ connection: { providerWebsiteId: id }, url }) => [
    id ? `id ${id}` : addressIdentity(url),
  ]);
  for (const { id, accountId, hostname, url } of api.websites) {
    const account = providerAccount(build, accountId);
    const key = addressIdentity(url);
    // An address counts only when a single found website has it. If two share it, a record there
    // could mean either.
    const byAddress = key && foundAt(key).length === 1 ? sitesOf(key) : [];
    // A record saved for another account is no match, even if its address fits.
    const matches = [...sitesOf(`id ${id}`), ...byAddress].filter(
      ({ connection: { providerAccountId } }) =>
        !providerAccountId || providerAccountId === accountId,
    );
    const site = linked(build, matches);
    // With one server the website must lie there; with several, only the record's environment can
    // tell.
    const onlyServer = account.servers.length === 1 ? account.servers[0]?.id : undefined;
    // No match is fine, since the website is then new to the workspace. Two or more leave open
    // which record would be connected.
    account.websites.push({
      id: `discovered:${id}`,
      hostname,
      url,
      discoveredId: id,
      site,
      serverId: serverIdOf(build, site) ?? onlyServer,
      canConnect: Boolean(api.connectedAt) && matches.length <= 1,
    });
  }
}

function addExploredWebsites(build: Build) {
  const { hosting, sites, environments } = build;
  const { current, lastSuccess } = hosting.connection.customDiscovery ?? {};
  if (!lastSuccess) return;
  const account = accountOf(build, CONNECTION, hosting.name);
  // Differs as soon as the server's source has another revision than the last successful
  // exploration, and then none of its findings can be connected.
  const isFresh = current?.sourceRevision === lastSuccess.sourceRevision;
  const isReady = isServerReady(hosting);
  const foundAt = groupedBy(lastSuccess.websites, ({ aliases }) => aliases);
  // A record can be found by its saved id and, if its address is the root of a host, by host name.
  // One at /blog is therefore found by id alone.
  const sitesOf = groupedBy(sites, ({ connection: { customWebsiteId: id }, url }) => {
    const address = URL.parse(url);
    return [...(id ? [`id ${id}`] : []), ...(address?.pathname === '/' ? [address.hostname] : [])];
  });
  for (const found of lastSuccess.websites) {
    const { id, hostname, url, serverId, sitePath, aliases, source } = found;
    // The Set counts a record once, even when both its id and several aliases lead to it.
    const candidates = new Set([`id ${id}`, ...aliases].flatMap(sitesOf));
    // The same address on another server is a different website. A record without an environment
    // is taken to lie on the hosting's own server.
    const matches = [...candidates].filter(
      (site) => (serverIdOf(build, site) ?? hosting.id) === serverId,
    );
    const [match] = matches;
    const host = match && URL.parse(match.url)?.hostname;
    // Without a saved id, a record is linked only if its host name belongs to a single finding.
    const isItsOwn = match?.connection.customWebsiteId === id || foundAt(host ?? '').length === 1;
    const site = isItsOwn ? linked(build, matches) : undefined;
    const savedPath = (site && environments.get(site.id)?.site_path) ?? site?.connection.sitePath;
    // True when both folders are known and differ, as /srv/old and /srv/shop do, or when the
    // record's host name is no longer among the aliases.
    const rootChanged = Boolean(
      site &&
        ((savedPath && sitePath && savedPath !== sitePath) || (host && !aliases.includes(host))),
    );
    // Comparing match with site rules out a record that fits but couldn't be linked. With no
    // record at all both are undefined, and a new website can be connected.
    account.websites.push({
      id: `custom:${id}`,
      hostname,
      url,
      customWebsiteId: id,
      serverId,
      sitePath,
      rootChanged,
      inferredAddress: source === 'directory',
      site,
      canConnect:
        isFresh &&
        isReady &&
        Boolean(sitePath) &&
        !rootChanged &&
        matches.length <= 1 &&
        match === site &&
        site?.status !== 'disabled',
    });
  }
}

/** The workspace's websites that nothing found there stands for. */
function addOtherSites(build: Build) {
  const { hosting, sites, servers, taken } = build;
  const isByAccount = isListedByAccount(hosting);
  for (const site of sites) {
    if (taken.has(site)) continue;
    const serverId = serverIdOf(build, site);
    // The account saved with the record goes first, then that of its server. If neither is known,
    // the website goes to the connection's account.
    const accountId =
      isByAccount &&
      (site.connection.providerAccountId ??
        servers.find(({ id }) => id === serverId)?.provider_account_id);
    const connectionName = isByAccount ? t('websites.hostinginventoryOtherWebsites') : hosting.name;
    const account = accountId
      ? providerAccount(build, accountId)
      : accountOf(build, CONNECTION, connectionName);
    account.websites.push({
      id: `site:${site.id}`,
      hostname: site.name,
      url: site.url,
      site,
      serverId,
      canConnect: isByAccount && Boolean(hosting.connection.api?.connectedAt),
    });
  }
}

/** What an account was seen to hold in the browser, and the servers of every hosting with one connection. */
function addObservedWebsites(build: Build) {
  const { hosting, servers } = build;
  const { ssh, sitegroundAccess, sitegroundInventory } = hosting.connection;
  // Created even if it stays empty, so a hosting that isn't listed by account has at least one
  // account.
  const account = accountOf(build, CONNECTION, hosting.name);
  const used = new Set(account.websites.map(({ serverId }) => serverId));
  // A legacy server is left out unless a website lies on it or the hosting has SSH access of its
  // own.
  account.servers.push(...servers.filter(({ id, legacy }) => !legacy || used.has(id) || ssh));

  const isInBrowser = isListedInBrowser(hosting);
  const access = Object.entries(sitegroundAccess?.servers ?? {});
  // Verified servers only, by the name in the workspace's records or else by the host name saved
  // with the access.
  const accessTo = groupedBy(access, ([id, { hostname, verifiedAt }]) =>
    verifiedAt ? [servers.find((server) => server.id === id)?.name ?? hostname] : [],
  );
  // For shop.example exactly one verified server must be called ssh.shop.example. With two of them
  // it is unclear which to use.
  const isReached = (host: string) => isInBrowser && accessTo(`ssh.${host}`).length === 1;
  const knownAt = groupedBy(account.websites, ({ url }) => [addressIdentity(url)]);
  const added = new Set<string>();
  for (const host of new Set(sitegroundInventory?.websites)) {
    const url = `https://${host}/`;
    const key = addressIdentity(url);
    const known = knownAt(key);
    const target = { canConnect: isReached(host), ...(isInBrowser && { browserTarget: host }) };
    if (!known.length && !added.has(key))
      account.websites.push({ id: `observed:${host}`, hostname: host, url, ...target });
    added.add(key);
    const [only] = known;
    // An existing row takes over the observed state only if it is the sole one at the address and
    // its host name is exactly the same.
    if (only && known.length === 1 && URL.parse(only.url)?.hostname === host)
      Object.assign(only, target);
  }
}

/** What can be added by itself: ready now, or once its server is set up. */
export function addWebsiteChoices(hosting: Hosting, data: WorkspaceSnapshot) {
  // Leaves out verified websites, and those known only from a provider's list or a workspace
  // record.
  const choices = hostingInventory(hosting, data)
    .flatMap(({ websites }) => websites)
    .filter(
      ({ browserTarget, customWebsiteId, site }) =>
        (browserTarget || customWebsiteId) && site?.status !== 'verified',
    );
  return {
    ready: choices.filter(({ canConnect }) => canConnect),
    needsServer: choices.filter(({ canConnect }) => !canConnect),
  };
}

/** Where a person can look for websites to add. */
export const availableWebsiteHostings = (hostings: readonly Hosting[]) =>
  hostings.filter(
    (hosting) =>
      hasHostingInventory(hosting) || hosting.connection.ssh || hosting.status === 'verified',
  );

/** Why there is nothing to add, and what helps. */
export function noWebsiteToAddHint(hosting: Hosting | undefined): string {
  // The first case that fits gives the hint, so a provider's website list goes before the kind of
  // hosting. An undefined hosting falls through to the last text.
  if (hosting?.connection.api?.websiteDiscoverySupported)
    return t('common.ownedAllAvailableWebsitesHaveBeenAdded42');
  if (hosting && isCustomServerHosting(hosting))
    return t(
      hosting.connection.ssh?.verifiedAt
        ? 'websites.hostinginventoryNoWebsiteOfThisServerIs'
        : 'websites.hostinginventoryVerifyThisHostingSServerAccess',
    );
  if (hosting && isListedInBrowser(hosting))
    return t('websites.HostingInventoryConnectThisHostingToDiscoverIts');
  if (hosting && addsWebsitesByAddress(hosting))
    return t(
      isLedByAi(hosting.provider) && !hosting.connection.ssh
        ? 'websites.aiConnectsEachWebsite'
        : 'websites.hostinginventoryAddGoDaddyWebsiteByAddress',
    );
  return t('common.ownedTestThisHostingSConnectionTo43');
}
