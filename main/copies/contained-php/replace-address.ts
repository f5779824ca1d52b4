import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import replacing from './replace-address.php?raw';
import { containedEnvironment, disabledPhpFunctions, phpSettings } from './surroundings.ts';

const run = promisify(execFile);

interface Replacement {
  /** Starts PHP in its sandbox. */
  command: readonly string[];
  wpCli: string;
  /** The WordPress folder. */
  site: string;
  work: string;
  milliseconds: number;
  signal: AbortSignal;
}

/** A website's former addresses as they are replaced: each once, the longest first, as one may begin with another. */
export const inReplacingOrder = (addresses: readonly string[]): string[] =>
  [...new Set(addresses.map((address) => address.replace(/\/$/, '')))].sort(
    (one, other) => other.length - one.length,
  );

/** As it stands within JSON, which is how page builders keep their pages. */
const inJson = (address: string) => address.replaceAll('/', '\\/');

const withoutProtocol = (address: string) => address.slice(address.indexOf('//'));

/**
 * What takes the place of what. Pages name an address also by the other protocol, or by none, and would lead to the live
 * website.
 */
export function movedAddresses(from: string, to: string): Record<string, string> {
  const [place, target] = [withoutProtocol(from), withoutProtocol(to)];
  const plain = [
    [`https:${place}`, to],
    [`http:${place}`, to],
    [place, target],
  ] as const;
  return Object.fromEntries([
    ...plain,
    ...plain.map(([former, next]) => [inJson(former), inJson(next)]),
  ]);
}

/** What does that in a whole database, once WordPress is there. The host is sought as it is written, in whatever letters. */
export function movingProgram(from: string, to: string): string {
  const [host] = withoutProtocol(from).slice(2).split('/');
  const values = Buffer.from(JSON.stringify([host, movedAddresses(from, to)])).toString('base64');
  return `${replacing.replace('<?php', '')}
trellane_move_all(...json_decode(base64_decode('${values}'), true));`;
}

/** Has WP-CLI put another address into a website's whole database, without running the website's own code. */
export async function replaceAddress(from: string, to: string, replacement: Replacement) {
  const { command, wpCli, site, work, milliseconds, signal } = replacement;
  const settings = phpSettings({
    memory_limit: '256M',
    'ffi.enable': 0,
    allow_url_fopen: 0,
    disable_functions: disabledPhpFunctions,
  });
  const options = ['--skip-plugins', '--skip-themes', '--skip-packages', '--no-color'];
  const [program = '', ...args] = [
    ...[...command, ...settings, wpCli],
    ...[`--path=${site}`, ...options, 'eval', movingProgram(from, to)],
  ];
  await run(program, args, {
    cwd: work,
    // No settings or packages of the person's own WP-CLI.
    env: {
      ...containedEnvironment(work),
      WP_CLI_CONFIG_PATH: '/dev/null',
      WP_CLI_PACKAGES_DIR: '/dev/null',
    },
    timeout: milliseconds,
    maxBuffer: 262_144,
    killSignal: 'SIGKILL',
    signal,
  });
}
