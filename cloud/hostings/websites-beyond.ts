import {
  type AnswerOf,
  ownAccesses,
  type preparedWorkspaceRequests,
} from '../../shared/cloud/index.ts';
import { firstOf } from '../../shared/excerpt.ts';
import type { Database, Row } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { NothingStarted, quoted } from '../website-server/index.ts';
import { websitesOfAccount } from './adm-tools/index.ts';
import { websitesOfToken } from './cloudways/index.ts';
import { websitesBy } from './saved-access.ts';
import { changeConnection } from './saved-connection.ts';
import { websitesOn } from './taken-folder.ts';
import { lookAround, placeOf } from './website-key/index.ts';
import { hostOf } from './wordpress.ts';

// Whoever gets a workspace gets the accesses that are saved with its hostings. An agency's own ones lead to all of its
// clients.

/** In the time that a request has which only reads. */
const IN_TIME = 15_000;
const NAMED = 10;

/** Refuses as long as a workspace's saved accesses lead to websites that are not its own, and names them. */
export async function demandNothingBeyond(services: Services, workspaceId: string) {
  for (const hosting of await hostingsOf(services.database, workspaceId)) {
    // Whoever has the workspace next could let it in, and nobody knows where that leads.
    if (hosting.connection.nextSsh || accessesOf(hosting).some(({ access }) => !access.verifiedAt))
      throw new Refusal(
        409,
        `The access saved with ${hosting.name} does not work yet, or no more, so nobody can tell which websites it opens. Connect it, or remove it.`,
      );
    const websites = await websitesBeyond(services, hosting);
    if (!websites.length) continue;
    throw new Refusal(
      409,
      `The access saved with ${hosting.name} also leads to websites outside of this workspace: ${firstOf(websites, NAMED).join(', ')}. Add those that belong to this client. Otherwise save an access that opens this client’s websites alone, or move the client’s websites to another hosting and remove this one.`,
    );
  }
}

/** The hostings of which that is so. One that can't be looked at now says nothing. */
export async function hostingsLeadingBeyond(
  services: Services,
  workspaceId: string,
): Promise<AnswerOf<typeof preparedWorkspaceRequests.savedAccess>['leadingBeyond']> {
  const hostings = await hostingsOf(services.database, workspaceId);
  const looks = await Promise.allSettled(
    hostings.map((hosting) => websitesBeyond(services, hosting, IN_TIME)),
  );
  return hostings.flatMap(({ id }, at) => {
    const look = looks[at];
    return look?.status === 'fulfilled' && look.value.length ? id : [];
  });
}

type Hosting = Pick<Row<'hostings'>, 'id' | 'name' | 'provider' | 'connection' | 'workspace_id'>;

const hostingsOf = (database: Database, workspaceId: string): Promise<Hosting[]> =>
  database
    .selectFrom('hostings')
    .select(['id', 'name', 'provider', 'connection', 'workspace_id'])
    .where('workspace_id', '=', workspaceId)
    .orderBy('created_at')
    .execute();

const accessesOf = ({ connection }: Hosting) => [
  ...(connection.ssh ? [{ serverId: null, access: connection.ssh }] : []),
  ...Object.entries(ownAccesses(connection)).map(([serverId, access]) => ({ serverId, access })),
];

async function websitesBeyond(
  services: Services,
  hosting: Hosting,
  limit?: number,
): Promise<string[]> {
  const found = await Promise.all([
    listedBeyond(services, hosting),
    ...accessesOf(hosting).map(({ serverId, access: { hostname, verifiedAt } }) =>
      verifiedAt ? readBeyond(services, { ...hosting, serverId, hostname }, limit) : [],
    ),
  ]);
  return [...new Set(found.flat())];
}

/** The folders of others that a login can read; its whole server where it serves no website of the workspace. */
async function readBeyond(
  services: Services,
  { id, workspace_id, serverId, hostname }: Hosting & { serverId: string | null; hostname: string },
  limit?: number,
): Promise<string[]> {
  const { database, servers } = services;
  const site = await database
    .selectFrom('websites')
    .select('id')
    .where('status', '=', 'verified')
    .where('id', 'in', websitesBy(database, { hostingId: id, serverId }))
    .limit(1)
    .executeTakeFirst();
  if (!site) return [hostname];
  const place = await placeOf(services, site.id);
  // Another hosting of the workspace may lead to the same server.
  const own = await websitesOn(database, workspace_id, place.signIn.fingerprint);
  const folders = own.flatMap(({ folder }) => (folder ? quoted(folder) : []));
  const command = `for folder in ${folders.join(' ')}; do (cd "$folder" 2>/dev/null && pwd -P); done; true`;
  try {
    const { stdout } = await servers.run(place, { command, limit: IN_TIME });
    const { websites, others, problem } = await lookAround(services, place, limit ? { limit } : {});
    if (problem?.state === 'failed') throw new Refusal(409, problem.reason);
    const ownFolders = new Set(stdout.split('\n'));
    return [...websites, ...others].filter((folder) => !ownFolders.has(folder));
  } catch (error) {
    throw error instanceof NothingStarted ? new Refusal(409, error.message) : error;
  }
}

/** The websites of others in the account that a saved token opens. */
async function listedBeyond(services: Services, { id, provider, workspace_id }: Hosting) {
  const listed =
    provider === 'adm-tools'
      ? await websitesOfAccount(services, id)
      : provider === 'cloudways'
        ? await websitesOfToken(services, id)
        : [];
  if (!listed.length) return [];
  const sites = await services.database
    .selectFrom('websites')
    .select('url')
    .where('workspace_id', '=', workspace_id)
    .execute();
  const own = new Set(sites.map(({ url }) => hostOf(url)));
  return listed.filter((host) => !own.has(hostOf(`https://${host}`)));
}

/** What the accounts of whoever has prepared a workspace have listed names others, and is no business of its next owner. */
export async function forgetLists(open: Database, workspaceId: string) {
  for (const { id } of await hostingsOf(open, workspaceId))
    await changeConnection(
      open,
      id,
      ({ customDiscovery: _, sitegroundInventory, api, ...connection }) => ({
        ...connection,
        ...(sitegroundInventory && {
          sitegroundInventory: { ...sitegroundInventory, websites: [] },
        }),
        ...(api?.connectedAt && { api }),
      }),
    );
}
