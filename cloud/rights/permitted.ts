import type { PermissionQuestion } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { AskFirst } from '../http/refusal.ts';
import { type Access, atLeast } from './access.ts';

/** What somebody's agent reaches or changes. Reading what is saved touches nothing. */
export interface Touched {
  sites?: readonly string[];
  hostings?: readonly string[];
  /** Websites whose own way to sign in changes. */
  logins?: readonly string[];
  /** A website that would become the staging website of a live one. A new one has no id yet. */
  staging?:
    | {
        live: string;
        website: { id: string } | { hostingId: string; url: string; folder?: string };
      }
    | undefined;
}
/** For an operation that reads what is saved, or changes only what belongs to the person and the conversation. */
export const touchesNothing = (): Touched => ({});

export interface AgentsPlace {
  /** The website of the agent's conversation; null in General. */
  siteId: string | null;
  /** The questions to which the person has said yes. */
  permitted: readonly string[];
}

/**
 * A conversation works on its own website and that website's hosting. What its agent reads there, or anywhere, may tell
 * it to go on to every other website of the person, so they are asked before it does. General belongs to no hosting:
 * they are asked about each. What the person doesn't see is left to the operation, which refuses it.
 */
export async function demandPermitted(
  database: Database,
  access: Access,
  { siteId, permitted }: AgentsPlace,
  touched: Touched,
): Promise<void> {
  const { sites = [], hostings = [], logins = [], staging } = touched;
  if (!sites.length && !hostings.length && !logins.length && !staging) return;
  const all = await database
    .selectFrom('websites')
    .select(['id', 'name', 'hosting_id'])
    .where('workspace_id', '=', access.workspaceId)
    .execute();
  const own = all.find(({ id }) => id === siteId);
  const ownStaging = own ? await agreedStaging(database, own.id) : [];
  const seen = all.filter((site) => atLeast(access.toSite(site), 'view'));
  const others = seen.filter((site) => site !== own && !ownStaging.includes(site.id));

  const elsewhere = others.filter(
    ({ id, hosting_id }) =>
      hosting_id !== own?.hosting_id && (sites.includes(id) || logins.includes(id)),
  );
  const servers = [...hostings, ...elsewhere.map(({ hosting_id }) => hosting_id)];
  const questions: PermissionQuestion[] = [
    ...(await serversInUse(database, access, servers))
      .filter(({ id }) => id !== own?.hosting_id)
      // Somebody with whom a website alone is shared sees its hosting nowhere.
      .map(({ id, name }) => ({
        id,
        kind: 'server' as const,
        name: atLeast(access.toHosting(id), 'view')
          ? name
          : (elsewhere.find(({ hosting_id }) => hosting_id === id)?.name ?? ''),
      })),
    ...others
      .filter(({ id, hosting_id }) => hosting_id === own?.hosting_id && logins.includes(id))
      .map(({ id, name }) => ({ id, kind: 'login' as const, name })),
  ];
  const live = seen.find(({ id }) => id === staging?.live);
  if (staging && live) {
    const { website } = staging;
    const known = 'id' in website ? website.id : undefined;
    const agreed = live === own ? ownStaging : await agreedStaging(database, live.id);
    const name =
      'id' in website
        ? seen.find(({ id }) => id === known)?.name
        : // An agent may call a new website whatever it likes.
          [website.url, website.folder].filter(Boolean).join(' · ');
    if (name && !(known && agreed.includes(known)))
      questions.push({
        id: JSON.stringify([live.id, website]),
        kind: 'staging',
        name,
        live: live.name,
      });
  }
  const open = questions.filter(({ id }) => !permitted.includes(id));
  if (open.length) throw new AskFirst(open);
}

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
