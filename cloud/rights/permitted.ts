import type { PermissionQuestion } from '../../shared/cloud/index.ts';
import type { Database, Row } from '../database/index.ts';
import { AskFirst } from '../http/refusal.ts';
import { type Access, atLeast } from './access.ts';

/**
 * What somebody's agent reaches or changes. Reading what is saved touches nothing, and neither does what nobody carries out
 * before a person says so.
 */
export interface Touched {
  /** Websites on whose server its commands run. */
  sites?: readonly string[];
  /** Websites on which agents are set to work, now or later, or get something else to go by. */
  orders?: readonly string[];
  hostings?: readonly string[];
  /** A hosting on whose server a command runs by the hosting's own access. */
  commanded?: string;
  /** Websites whose own way to sign in changes. */
  logins?: readonly string[];
  /** A hosting whose server would be signed in to by another account, which may open none of its websites. */
  otherAccount?: string | undefined;
  /** A website that would become the staging website of a live one. */
  staging?: { live: string; website: { id: string } | NewWebsite } | undefined;
  /** A repository of which a person has to say that a website may use it. */
  repository?:
    | { siteId: string; name: string; holds: readonly string[]; replaces?: string | undefined }
    | undefined;
}
/** One that is not in the workspace yet. */
interface NewWebsite {
  hostingId: string;
  folder?: string;
  /** As the website itself names it, and no agent. It is looked up once the person has allowed its server. */
  address: () => Promise<string>;
}
/** For an operation that reads what is saved, or changes only what belongs to the person and the conversation. */
export const touchesNothing = (): Touched => ({});

/** Where an agent's conversation belongs. */
interface Home {
  /** Null in General. */
  siteId: string | null;
  /** The hosting from whose page the person has begun it. */
  hostingId: string | null;
}
export interface AgentsPlace extends Home {
  /** The questions to which the person has said yes. */
  permitted: readonly string[];
}

/**
 * A conversation works on its own website and that website's server, or on the hosting from whose page it was begun. What
 * its agent reads there, or anywhere, may tell it to go on to every other website of the person, so they are asked before
 * it does: about each server, and on its own one about each website. Work that it only leaves to others is another
 * question, about each website, and neither yes covers the other. What the person doesn't see is left to the operation,
 * which refuses it.
 */
export async function demandPermitted(
  database: Database,
  access: Access,
  { permitted, ...home }: AgentsPlace,
  touched: Touched,
): Promise<void> {
  if (!Object.values(touched).some((what) => (Array.isArray(what) ? what.length : what))) return;
  const place = await placeOf(database, access, home);
  // A server is looked at only once the person has allowed it.
  for (const questions of QUESTIONS) {
    const open = (await questions(place, touched)).filter(({ id }) => !permitted.includes(id));
    if (open.length) throw new AskFirst(open);
  }
}

/**
 * Each of these websites with the question that stands before an agent's work on it, where there is one. One that the
 * person doesn't see, though the same login leads there, is known to them by its folder alone.
 */
export async function questionsBeforeWork<
  Site extends { id: string; address: string; folders: string[] },
>(
  database: Database,
  access: Access,
  home: Home,
  sites: readonly Site[],
): Promise<(Site & { question?: PermissionQuestion | undefined })[]> {
  const place = await placeOf(database, access, home);
  const questions = await aboutServers(place, { sites: sites.map(({ id }) => id) });
  return sites.map((site) => {
    const known = place.seen.find(({ id }) => id === site.id);
    if (!known) {
      const [name = ''] = site.folders;
      return { ...site, address: '', question: { id: workOn(site.id), kind: 'website', name } };
    }
    const question = questions.find(({ id }) => id === workOn(site.id) || id === known.hosting_id);
    return { ...site, question };
  });
}

async function placeOf(
  database: Database,
  access: Access,
  { siteId, hostingId }: Home,
): Promise<Place> {
  const all = await database
    .selectFrom('websites')
    .select(['id', 'url', 'verification', 'hosting_id'])
    .where('workspace_id', '=', access.workspaceId)
    .execute();
  const own = all.find(({ id }) => id === siteId);
  const found = await foundWebsites(database, access.workspaceId);
  const seen = [...all, ...found.map((site) => ({ ...site, verification: {} }))].filter((site) =>
    atLeast(access.toSite(site), 'view'),
  );
  const ownStaging = own ? await agreedStaging(database, own.id) : [];
  const others = seen.filter((site) => site !== own && !ownStaging.includes(site.id));
  return { database, access, own, hostingId, seen, others };
}

/** What an exploration has found on the workspace's servers, also where it was added since. */
export async function foundWebsites(database: Database, workspaceId: string) {
  const hostings = await database
    .selectFrom('hostings')
    .select(['id', 'connection'])
    .where('workspace_id', '=', workspaceId)
    .execute();
  return hostings.flatMap(({ id: hosting_id, connection: { ssh, customDiscovery } }) =>
    (customDiscovery?.lastSuccess?.websites ?? []).flatMap(({ id, url, sitePath }) =>
      sitePath ? { id, url, hosting_id, folder: sitePath, fingerprint: ssh?.fingerprint } : [],
    ),
  );
}

type Website = Pick<Row<'websites'>, 'id' | 'url' | 'verification' | 'hosting_id'>;
interface Place {
  database: Database;
  access: Access;
  /** The website of the conversation. */
  own: Website | undefined;
  hostingId: string | null;
  /** Those of the workspace that the person sees, and what was found beside them. */
  seen: readonly Website[];
  /** All of these but the conversation's own one and its staging website. */
  others: readonly Website[];
}

/** What a person knows a website by. An agent may have given it any name. */
const addressOf = (site: Website | undefined) => site?.verification.address ?? site?.url ?? '';

const workOn = (siteId: string) => `work on ${siteId}`;

async function aboutServers(
  { database, access, own, hostingId, others }: Place,
  { sites = [], hostings = [], logins = [] }: Touched,
): Promise<PermissionQuestion[]> {
  const reached = [...sites, ...logins];
  const elsewhere = others.filter(
    ({ id, hosting_id }) => hosting_id !== own?.hosting_id && reached.includes(id),
  );
  const neighbours = others.filter(({ hosting_id }) => hosting_id === own?.hosting_id);
  const servers = [...hostings, ...elsewhere.map(({ hosting_id }) => hosting_id)];
  return [
    ...(await serversInUse(database, access, servers))
      .filter(({ id }) => id !== own?.hosting_id && id !== hostingId)
      // Somebody with whom a website alone is shared sees its hosting nowhere.
      .map(({ id, name }) => ({
        id,
        kind: 'server' as const,
        name: atLeast(access.toHosting(id), 'view')
          ? name
          : addressOf(elsewhere.find(({ hosting_id }) => hosting_id === id)),
      })),
    ...neighbours
      .filter(({ id }) => sites.includes(id))
      .map((site) => ({
        id: workOn(site.id),
        kind: 'website' as const,
        name: addressOf(site),
      })),
    ...neighbours
      .filter(({ id }) => logins.includes(id))
      .map((site) => ({ id: site.id, kind: 'login' as const, name: addressOf(site) })),
  ];
}

/**
 * What people with a website alone write for its agents must not lead these to the websites beside it. The website's own login
 * keeps them from there, and the hosting's access doesn't.
 */
async function aboutWholeServer(
  { database, own }: Place,
  { commanded }: Touched,
): Promise<PermissionQuestion[]> {
  if (!own || own.hosting_id !== commanded) return [];
  const shared = await database
    .selectFrom('resource_grants')
    .innerJoin('websites', 'websites.id', 'resource_grants.site_id')
    .innerJoin('hostings', 'hostings.id', 'websites.hosting_id')
    .select('hostings.name')
    .where('websites.id', '=', own.id)
    .where('access', '=', 'operate')
    .executeTakeFirst();
  return shared
    ? [{ id: own.hosting_id, kind: 'server', name: shared.name, live: addressOf(own) }]
    : [];
}

async function aboutOtherAccount(
  { database, own }: Place,
  { otherAccount }: Touched,
): Promise<PermissionQuestion[]> {
  if (!own || own.hosting_id !== otherAccount) return [];
  const beside = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .select('hostings.name')
    .where('hosting_id', '=', otherAccount)
    .where('websites.id', 'not in', [own.id, ...(await agreedStaging(database, own.id))])
    .limit(1)
    .executeTakeFirst();
  return beside
    ? [{ id: `login to ${otherAccount}`, kind: 'login', name: beside.name, live: addressOf(own) }]
    : [];
}

const aboutOrders = async ({ others }: Place, { orders = [] }: Touched) =>
  others
    .filter(({ id }) => orders.includes(id))
    .map((site) => ({
      id: `orders for ${site.id}`,
      kind: 'orders' as const,
      name: addressOf(site),
    }));

async function aboutStaging(
  { database, seen }: Place,
  { staging }: Touched,
): Promise<PermissionQuestion[]> {
  const live = seen.find(({ id }) => id === staging?.live);
  if (!staging || !live) return [];
  const { website } = staging;
  let name: string;
  if ('id' in website) {
    const known = seen.find(({ id }) => id === website.id);
    if (!known || (await agreedStaging(database, live.id)).includes(known.id)) return [];
    name = addressOf(known);
  } else name = [await website.address(), website.folder].filter(Boolean).join(' · ');
  const id = JSON.stringify([live.id, website, name]);
  return [{ id, kind: 'staging', name, live: addressOf(live) }];
}

async function aboutRepository(
  { seen }: Place,
  { repository }: Touched,
): Promise<PermissionQuestion[]> {
  if (!repository) return [];
  const { siteId, name, holds, replaces } = repository;
  const address = (site: string) => addressOf(seen.find(({ id }) => id === site));
  const id = JSON.stringify([siteId, name, holds, replaces]);
  const live = address(siteId);
  const kind = 'repository';
  return [{ id, kind, name, live, holds: holds.map(address), ...(replaces && { replaces }) }];
}

const QUESTIONS = [
  aboutServers,
  aboutWholeServer,
  aboutOtherAccount,
  aboutOrders,
  aboutStaging,
  aboutRepository,
];

/**
 * Those of these hostings on which something lies. One that is only being connected holds nothing to ask about; a
 * provider's account holds all its websites as soon as it is connected.
 */
const serversInUse = async (database: Database, access: Access, ids: readonly string[]) =>
  ids.length
    ? database
        .selectFrom('hostings')
        .select(['id', 'name'])
        .where('workspace_id', '=', access.workspaceId)
        .where('id', 'in', ids)
        .where(({ or, eb, exists, selectFrom }) =>
          or([
            eb('verified_at', 'is not', null),
            eb(eb.ref('connection', '->').key('api'), 'is not', null),
            exists(selectFrom('websites').select('id').whereRef('hosting_id', '=', 'hostings.id')),
          ]),
        )
        .execute()
    : [];

/**
 * Websites that a person has made the staging website of a live one, or has chosen for that in a setup. A former one
 * is a website of its own again.
 */
async function agreedStaging(database: Database, liveId: string): Promise<string[]> {
  const setups = await database
    .selectFrom('workflow_setups')
    .select('target')
    .where('site_id', '=', liveId)
    .where('state', '!=', 'canceled')
    .execute();
  const linked = await database
    .selectFrom('websites')
    .select('id')
    .where('production_site_id', '=', liveId)
    .where('staging_detached_at', 'is', null)
    .execute();
  return [
    ...setups.map(({ target }) => target.stagingSiteId),
    ...linked.map(({ id }) => id),
  ].filter((id) => id !== null);
}
