import type { Services } from '../http/route.ts';
import {
  NothingStarted,
  quoted,
  type ServerPlace,
  type ServerSignIn,
  type ShortCommand,
  TOO_SLOW,
} from '../website-server/index.ts';

export interface Installation {
  sitePath: string;
  phpBinary: string;
}

/** What a look at a folder has found there. */
export type Found = { wordpress: string; wpCli: string; home: string } | { problem: string };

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
      address: home,
      sitePath,
      ...(byPassword && { serverAccess: 'password' }),
    }),
    connection: JSON.stringify({ ...connection, sitePath, phpBinary }),
  };
}

export const hostOf = (address: string) => /^https?:\/\/(?:www\.)?([^/]+)/i.exec(address)?.[1];

/**
 * Whoever works on one website alone writes what WP-CLI runs in its folder. That gets the rights of the account to which the
 * folder belongs, also by a login that manages the whole server. What such a login has in its home, the account can't read.
 * They can also have the folder lead to where everybody writes, and WP-CLI looks for settings above it, too.
 */
const asOwner = (php: string, run: string) => `as_owner() {
  at=$(pwd -P)
  while [ "$at" ]; do
    case $PWD/ in "$at"/*) break ;; esac
    [ -z "$(find "$at" -prune -perm -1002)" ] || return
    at=\${at%/*}
  done
  owner=$(stat -c %U . 2>/dev/null)
  as=; [ "$(id -u)" = 0 ] || as='sudo -n'
  case $owner in root | "$(id -un)") as=false ;; esac
  if ! id -- "$owner" >/dev/null 2>&1 || ! $as true 2>/dev/null; then ${run}; return; fi
  program=$(command -v wp) || return
  case $program in "$HOME"/*)
    copy=$(mktemp) && trap 'rm -f "$copy"' EXIT && cat "$program" >"$copy" && chmod 755 "$copy" || return
    program=$copy
  esac
  $as su -s /bin/sh -c '"$0" "$@"' -- "$owner" ${php} "$program" "$@"
}`;

/**
 * Lets a command "ask" WP-CLI by the website's own PHP, for one line. A broken plugin or theme is left out, and so is
 * what PHP says before the answer on servers that show it to everybody.
 */
export const wpCommand = (phpBinary: string) => {
  const php = phpBinary === 'php' ? '' : quoted(phpBinary);
  const run = php ? `${php} "$(command -v wp || echo wp)" "$@"` : 'wp "$@"';
  return `${asOwner(php, run)}
ask() { answer=$(as_owner "$@" --skip-plugins --skip-themes) && printf '%s\\n' "$answer" | tail -n 1; }`;
};

const NO_WP_CLI = 127;
/** No code that a shell or WP-CLI gives. */
const NO_PHP = 97;

/** Asks WP-CLI in the folder, without the website's own code: a broken plugin hides no WordPress. */
export async function look(
  { servers }: Services,
  signIn: ServerSignIn,
  { sitePath, phpBinary }: Installation,
  options: Omit<ShortCommand, 'command'> = { limit: 45_000 },
): Promise<Found> {
  const place: ServerPlace = { signIn, folder: sitePath, php: phpBinary };
  const proof = `case "$(${quoted(phpBinary)} -r 'echo 6*7;' 2>/dev/null)" in *42*) ;; *) exit ${NO_PHP};; esac`;
  const command = `command -v wp >/dev/null || exit ${NO_WP_CLI}
${phpBinary === 'php' ? '' : proof}
${wpCommand(phpBinary)}
ask core version && ask cli version && ask option get home`;
  try {
    const { exitCode, stdout, stderr } = await servers.run(place, { command, ...options });
    const [wordpress = '', cli = '', home = ''] = stdout.trim().split(/\r?\n/).slice(-3);
    if (exitCode === 0 && /^\d/.test(wordpress))
      return { wordpress, wpCli: cli.replace(/^WP-CLI /, ''), home };
    // It was ended before it had an answer.
    if (exitCode === null) return { problem: TOO_SLOW };
    if (exitCode === NO_PHP)
      return { problem: `The server has no working PHP at ${phpBinary}. Check the PHP command.` };
    if (exitCode === NO_WP_CLI)
      return { problem: 'The server has no WP-CLI for this account. Ask your host to install it.' };
    if (/No such file|not a directory/i.test(stderr) && !stdout)
      return { problem: `The server has no folder ${sitePath}.` };
    return { problem: `No working WordPress was found in ${sitePath}.` };
  } catch (error) {
    if (error instanceof NothingStarted) return { problem: error.message };
    throw error;
  }
}
