import { posix } from 'node:path';
import { ownAccesses } from '../../shared/cloud/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { NothingStarted, quoted, type ServerSignIn } from '../website-server/index.ts';

interface Neighbour {
  id: string;
  name: string;
}

/**
 * The websites of a workspace that work in a folder of this server. A folder has many names: links, doubled slashes, and
 * a server that two hostings of the workspace lead to. So the server itself says which of them are the same.
 */
export async function websitesIn(
  { database, servers }: Pick<Services, 'database' | 'servers'>,
  signIn: ServerSignIn,
  { workspaceId, sitePath }: { workspaceId: string; sitePath: string },
): Promise<Neighbour[]> {
  const sites = await database
    .selectFrom('websites')
    .innerJoin('hostings', 'hostings.id', 'hosting_id')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'websites.name', 'verification', 'server_id'])
    .select('hostings.connection')
    .where('websites.workspace_id', '=', workspaceId)
    .execute();
  const neighbours = sites.flatMap(({ id, name, verification, server_id, connection }) => {
    const { fingerprint } = ownAccesses(connection)[server_id ?? ''] ?? connection.ssh ?? {};
    const folder = verification.sitePath;
    return folder && fingerprint === signIn.fingerprint ? [{ id, name, folder }] : [];
  });
  if (!neighbours.length) return [];
  const folders = [sitePath, ...neighbours.map(({ folder }) => folder)];
  const command = folders
    .map((folder) => `printf '%s\\n' "$(cd ${quoted(folder)} 2>/dev/null && pwd -P)"`)
    .join('\n');
  const place = { signIn, folder: '.', php: '' };
  const { stdout } = await servers.run(place, { command, limit: 15_000 }).catch((error) => {
    throw error instanceof NothingStarted ? new Refusal(409, error.message) : error;
  });
  const answers = stdout.split('\n');
  // What this login can't enter is known by its name alone.
  const [own, ...real] = folders.map((folder, at) => answers[at] || posix.normalize(folder));
  return neighbours.filter((_, at) => real[at] === own);
}

/** Why a website can't work there. */
export function takenBy(inFolder: readonly Neighbour[], siteId?: string): string | undefined {
  const other = inFolder.find(({ id }) => id !== siteId);
  return other && `${other.name} works in this folder already. Enter the folder of this website.`;
}
