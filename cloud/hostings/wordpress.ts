import type { StepOutcome } from '../../shared/cloud/index.ts';
import type { Services } from '../http/route.ts';
import {
  NothingStarted,
  quoted,
  type ServerPlace,
  type ServerSignIn,
  type ShortCommand,
  serverSecretOf,
} from '../website-server/index.ts';
import { type Seen, sshOf, trusted, verifyServer } from './connection.ts';
import { takenBy, websitesIn } from './taken-folder.ts';
import { endCheck, websiteToCheck } from './website-check.ts';

export interface Installation {
  sitePath: string;
  phpBinary: string;
}

/** What a look at a folder has found there. */
type Found = { wordpress: string; wpCli: string; home: string } | { problem: string };

/** Looks whether a website's WordPress is where the person says, and works there from now on. */
export async function verifyWordPress(
  services: Services,
  hostingId: string,
  check: Installation & Seen & { siteId: string },
): Promise<StepOutcome> {
  const { database } = services;
  const site = await websiteToCheck(database, hostingId, check.siteId);
  const { workspace_id: workspaceId } = site;
  const found = await lookAnew(services, hostingId, { ...check, workspaceId });
  return endCheck(
    database,
    site.id,
    'problem' in found ? found : { verified: installed(found, check, site) },
  );
}

async function lookAnew(
  services: Services,
  hostingId: string,
  check: Installation & Seen & { siteId: string; workspaceId: string },
): Promise<Found> {
  const signIn = await verifiedSignIn(services, hostingId, check);
  if ('error' in signIn) return { problem: signIn.error };
  const problem = takenBy(await websitesIn(services, signIn, check), check.siteId);
  return problem ? { problem } : look(services, signIn, check);
}

/** What a website is known by once its WordPress was found. */
export function installed(
  { wordpress, wpCli, home }: Extract<Found, { home: string }>,
  { sitePath, phpBinary }: Installation,
  {
    url,
    connection = {},
    byPassword = false,
  }: { url: string; connection?: object; byPassword?: boolean },
) {
  return {
    status: 'verified',
    verified_at: new Date(),
    platform: 'wordpress',
    platform_version: wordpress,
    address_proof: hostOf(home) === hostOf(url) ? ('wp-cli' as const) : null,
    verification: JSON.stringify({
      wordpress,
      wpCli,
      sitePath,
      ...(byPassword && { serverAccess: 'password' }),
    }),
    connection: JSON.stringify({ ...connection, sitePath, phpBinary }),
  };
}

export const hostOf = (address: string) => /^https?:\/\/(?:www\.)?([^/]+)/i.exec(address)?.[1];

/** Signs in to the server as a person does by hand, so that whatever is found there can be worked on. */
export async function verifiedSignIn(
  services: Services,
  hostingId: string,
  seen: Seen,
): Promise<ServerSignIn | { error: string }> {
  const { ok, error = '' } = await verifyServer(services, hostingId, seen);
  return (ok && (await signInOf(services, hostingId, seen))) || { error };
}

export async function signInOf(
  services: Services,
  hostingId: string,
  seen: Seen,
): Promise<ServerSignIn | undefined> {
  const ssh = await sshOf(services.database, hostingId);
  const fingerprint = trusted(ssh, seen);
  const secret = fingerprint && (await serverSecretOf(services, hostingId));
  return fingerprint && secret ? { ...ssh, fingerprint, secret } : undefined;
}

/**
 * Lets a command "ask" WP-CLI by the website's own PHP, for one line. A broken plugin or theme is left out, and so is
 * what PHP says before the answer on servers that show it to everybody.
 */
export const wpCommand = (phpBinary: string) => {
  const run =
    phpBinary === 'php' ? 'wp "$@"' : `${quoted(phpBinary)} "$(command -v wp || echo wp)" "$@"`;
  return `ask() { answer=$(${run} --skip-plugins --skip-themes) && printf '%s\\n' "$answer" | tail -n 1; }`;
};

/** Asks WP-CLI in the folder, without the website's own code: a broken plugin hides no WordPress. */
export async function look(
  { servers }: Services,
  signIn: ServerSignIn,
  { sitePath, phpBinary }: Installation,
  options: Omit<ShortCommand, 'command'> = { limit: 45_000 },
): Promise<Found> {
  const place: ServerPlace = { signIn, folder: sitePath, php: phpBinary };
  const command = `command -v wp >/dev/null || exit 127
${wpCommand(phpBinary)}
ask core version && ask cli version && ask option get home`;
  try {
    const { exitCode, stdout, stderr } = await servers.run(place, { command, ...options });
    const [wordpress = '', cli = '', home = ''] = stdout.trim().split(/\r?\n/).slice(-3);
    if (exitCode === 0 && /^\d/.test(wordpress))
      return { wordpress, wpCli: cli.replace(/^WP-CLI /, ''), home };
    if (exitCode === 127)
      return { problem: 'The server has no WP-CLI for this account. Ask your host to install it.' };
    if (/No such file|not a directory/i.test(stderr) && !stdout)
      return { problem: `The server has no folder ${sitePath}.` };
    return { problem: `No working WordPress was found in ${sitePath}.` };
  } catch (error) {
    if (error instanceof NothingStarted) return { problem: error.message };
    throw error;
  }
}
