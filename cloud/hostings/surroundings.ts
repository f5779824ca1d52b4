import type { Services } from '../http/route.ts';
import { quoted, type ServerPlace } from '../website-server/index.ts';
import { websitesOn } from './taken-folder.ts';

const LIMIT = 10_000;
/** Leads nowhere. */
const UNKNOWN = '/~';

/**
 * What commands can name on a server: the websites of a workspace there, each by its saved folder and by the one that
 * this leads to. What the server doesn't say in time is known by its saved name alone.
 */
export async function surroundingsOf(
  { database, servers }: Pick<Services, 'database' | 'servers'>,
  workspaceId: string,
  { signIn, folder }: ServerPlace,
) {
  const websites = await websitesOn(database, workspaceId, signIn.fingerprint);
  if (websites.length < 2) return { home: UNKNOWN, begins: [UNKNOWN], websites: [] };
  const saved = [folder, ...websites.flatMap((site) => site.folder ?? [])];
  const command = ['~', ...saved.map(quoted)]
    .map((path) => `(cd ${path} 2>/dev/null && pwd -P || echo)`)
    .join('\n');
  const { stdout } = await servers
    .run({ signIn, folder: '.', php: '' }, { command, limit: LIMIT })
    .catch(() => ({ stdout: '' }));
  const [home = '', ...real] = stdout.split('\n');
  const namesOf = (path: string) => [...new Set([path, real[saved.indexOf(path)] || path])];
  return {
    home: home || UNKNOWN,
    begins: namesOf(folder).filter((path) => path !== '.'),
    websites: websites.map(({ id, url, folder: path }) => ({
      id,
      address: url,
      folders: path ? namesOf(path) : [],
    })),
  };
}
