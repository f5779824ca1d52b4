/*
 * Moves a prepared website's database from its former addresses to its Local one. `homeOf` gives
 * the new address, `storedAddresses` reads what the database holds, `rewriteAddresses` replaces
 * one address after the other, and `areAll` tells whether both entries have arrived at the new
 * one.
 */
import { inReplacingOrder, replaceAddress } from '../../copies/contained-php/index.ts';
import { isLocalRouterHostname, LocalPreparationError, type LocalSitePlace } from '../app/index.ts';
import { whileAdmitted } from '../runtime/index.ts';
import { checkLeave, type Leave } from './leave.ts';
import type { WebsiteDatabase } from './website-database.ts';

const MOST_LENGTH = 2048;
const MINUTES = 3;

/** The prepared website's own address, without a slash at its end. */
export function homeOf({ url }: LocalSitePlace): string {
  const { origin, hostname, href } = new URL(url);
  if (!isWebAddress(url) || href !== `${origin}/` || !isLocalRouterHostname(hostname))
    throw new LocalPreparationError('The registered Local URL is unsupported.');
  return origin;
}

export function isWebAddress(text: string): boolean {
  if (text.length > MOST_LENGTH || !URL.canParse(text)) return false;
  const { protocol, username, password } = new URL(text);
  return ['http:', 'https:'].includes(protocol) && !username && !password;
}

/** The two addresses under which the website's database knows it. */
export async function storedAddresses({ query, prefix }: WebsiteDatabase): Promise<string[]> {
  const found = await query(
    `SELECT option_value FROM \`${prefix}options\` WHERE option_name IN ('home','siteurl')`,
  );
  // Without rows this gives one empty text and not an empty list; `areAll` then fails on its count
  // of two.
  return found.trim().split('\n');
}

const withoutSlash = (address: string) => address.replace(/\/$/, '');

export const areAll = (addresses: readonly string[], home: string): boolean =>
  addresses.length === 2 && addresses.every((address) => withoutSlash(address) === home);

interface Rewrite extends Leave {
  /** Starts PHP in its sandbox. */
  command: readonly string[];
  wpCli: string;
  site: string;
  work: string;
}

/** Puts the new address in the place of the former ones. */
export async function rewriteAddresses(
  former: readonly string[],
  home: string,
  rewrite: Rewrite,
): Promise<void> {
  // The order matters where one address is the start of another: replacing the shorter first would
  // also change the longer.
  for (const address of inReplacingOrder(former))
    if (address !== home) await rewriteOne(address, home, rewrite);
}

async function rewriteOne(from: string, home: string, { admit, signal, ...rewrite }: Rewrite) {
  await checkLeave({ admit, signal });
  const ask = () =>
    admit().catch(() => {
      throw new LocalPreparationError(
        'Local configuration access changed. The unserved copy was preserved.',
      );
    });
  // Each address has its own limit of 3 * 60,000 = 180,000 milliseconds.
  await whileAdmitted(ask, signal, (ending) =>
    replaceAddress(from, home, {
      ...rewrite,
      milliseconds: MINUTES * 60_000,
      signal: ending,
    }).catch(() => {
      // A cancelled run must end as cancelled, so this comes before the sentence about a failed
      // rewrite.
      signal.throwIfAborted();
      throw new LocalPreparationError(
        'Isolated WordPress URL rewriting failed. The unserved candidate and backup are preserved; verify wp-config.php, the selected PHP runtime and copied plugins before continuing.',
      );
    }),
  );
}
