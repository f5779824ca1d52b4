import type { HostingConnection } from '../../shared/cloud/index.ts';
import type { HostingProvider } from '../../shared/hosting-providers.ts';
import type { Database } from '../database/index.ts';

interface FoundAccount {
  provider: HostingProvider;
  /** What was found in it, by which it is known. */
  has: readonly string[];
  /** The same of an account that a hosting was connected with. */
  listedIn: (connection: HostingConnection) => readonly string[];
  /** Several accounts may have the same things: only one that has all of them is this one. */
  mayShare?: boolean;
  /** For people. */
  name: string;
}

/**
 * What a person is asked about the account that their browser is signed in to, before a hosting takes it: it may be another
 * one than before, or another hosting's.
 */
export async function questionAboutAccount(
  database: Database,
  hostingId: string,
  { provider, has, listedIn, mayShare = false, name }: FoundAccount,
): Promise<string | undefined> {
  const hostings = await database
    .selectFrom('hostings')
    .select(['id', 'name', 'connection'])
    .where('provider', '=', provider)
    .where('workspace_id', '=', (hosting) =>
      hosting.selectFrom('hostings').select('workspace_id').where('id', '=', hostingId),
    )
    .execute();
  const known = hostings.map(({ id, name, connection }) => {
    const listed = listedIn(connection);
    const common = listed.filter((one) => has.includes(one));
    const isWhole = common.length === listed.length && common.length === new Set(has).size;
    return { id, name, listed, common, isSame: common.length > 0 && (isWhole || !mayShare) };
  });
  const own = known.find(({ id }) => id === hostingId);
  if (own?.common.length) return;
  const other = known.find(({ isSame }) => isSame);
  if (other) return `Chrome is signed in to the account ${name}, which ${other.name} has already.`;
  return own?.listed.length
    ? `Chrome is signed in to another account than before: ${name}.`
    : undefined;
}

/** So many of the things in an account say which one it is. */
export const MOST_NAMED = 3;
