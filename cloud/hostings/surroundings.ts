import { addressIdentity } from '../../shared/website-address.ts';
import type { Services } from '../http/route.ts';
import { type Access, atLeast, foundWebsites } from '../rights/index.ts';
import { quoted, type ServerPlace } from '../website-server/index.ts';
import { websitesOn } from './taken-folder.ts';

const LIMIT = 10_000;
/** Leads nowhere. */
const UNKNOWN = '/~';

interface Placed {
  id: string;
  url: string;
  folder?: string | undefined;
  isUnsure?: boolean;
}

/**
 * What commands can name on a server: the websites of a workspace there, each by its saved folder and by the one that
 * this leads to, and those that were found beside them and not added. What the server doesn't say in time is known by its
 * saved name alone. A website's own login opens no other one, and tells nobody of those that they don't see.
 */
export async function surroundingsOf(
  { database, servers }: Pick<Services, 'database' | 'servers'>,
  access: Access,
  { signIn, folder, isOwn, doubt }: ServerPlace,
) {
  const { workspaceId } = access;
  const isNamed = (site: { id: string; hosting_id: string }) =>
    !isOwn || doubt || atLeast(access.toSite(site), 'view');
  const added = (await websitesOn(database, workspaceId, signIn.fingerprint)).filter(isNamed);
  const found = (await foundWebsites(database, workspaceId)).filter(
    (site) => site.fingerprint === signIn.fingerprint && isNamed(site),
  );
  const all = [...added, ...found];
  if (all.length < 2) return { home: UNKNOWN, begins: [UNKNOWN], websites: [], aliases: '' };
  const saved = [folder, ...all.flatMap((site) => site.folder ?? [])];
  const command = [
    ...['~', ...saved.map(quoted)].map((path) => `(cd ${path} 2>/dev/null && pwd -P || echo)`),
    `grep -hE '^.?@|^ +(path|ssh|-)' ~/.wp-cli/config.yml ~/wp-cli.yml ${quoted(folder)}/wp-cli.yml 2>/dev/null | tr -d \\'\\"`,
  ].join('\n');
  const { stdout } = await servers
    .run({ signIn, folder: '.', php: '' }, { command, limit: LIMIT })
    .catch(() => ({ stdout: '' }));
  const [home = '', ...real] = stdout.split('\n');
  const namesOf = (path: string) => [...new Set([path, real[saved.indexOf(path)] || path])];
  const placed = ({ id, url, folder: path, isUnsure }: Placed) => ({
    id,
    address: url,
    folders: path ? namesOf(path) : [],
    ...(isUnsure && { isUnsure }),
  });
  const websites = added.map(placed);
  const isKnown = (one: (typeof websites)[number]) =>
    websites.some(({ address, folders, isUnsure }) => {
      if (isUnsure) return false;
      // What lies in its folder is its own as long as it answers below its address.
      const isPart = addressIdentity(one.address).startsWith(addressIdentity(address));
      return one.folders.some((path) =>
        folders.some((outer) => path === outer || (isPart && path.startsWith(`${outer}/`))),
      );
    });
  return {
    home: home || UNKNOWN,
    begins: namesOf(folder).filter((path) => path !== '.'),
    aliases: real.slice(saved.length).join('\n'),
    websites: [...websites, ...found.map(placed).filter((one) => !isKnown(one))],
  };
}
