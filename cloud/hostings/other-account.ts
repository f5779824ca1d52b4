import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { NothingStarted, quoted, type ServerSignIn } from '../website-server/index.ts';
import { websitesBy } from './saved-access.ts';

/**
 * Why another account of the same server can't take the place of the one by which its websites work: as long as that lets
 * Trellane in, all that it opens has to stay open.
 */
export async function lostByAccount(
  { database, servers }: Services,
  hostingId: string,
  former: string,
  signIn: ServerSignIn,
) {
  if (former === signIn.username) return;
  const sites = await database
    .selectFrom('websites')
    .select('verification')
    .where('status', '=', 'verified')
    .where('id', 'in', websitesBy(database, { hostingId, serverId: null }))
    .execute();
  const command = sites
    .flatMap(({ verification: { sitePath } }) => (sitePath ? quoted(sitePath) : []))
    .map((folder) => `[ ! -w ${folder} ] || echo opens ${folder}`)
    .join('\n');
  const openedBy = async (username: string) => {
    const place = { signIn: { ...signIn, username }, folder: '.', php: '' };
    const { stdout } = await servers.run(place, { command, limit: 10_000 });
    return new Set(stdout.split('\n').filter((line) => line.startsWith('opens ')));
  };
  const before = await openedBy(former).catch((error) => {
    if (!(error instanceof NothingStarted)) throw error;
    if (!error.isRefused) throw new Refusal(409, error.message);
    return new Set<string>();
  });
  if (!before.size) return;
  const now = await openedBy(signIn.username);
  return [...before].some((opened) => !now.has(opened))
    ? `The account ${signIn.username} does not open every website that ${former} does. The access stays as it is.`
    : undefined;
}
