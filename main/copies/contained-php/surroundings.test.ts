/*
 * Runs PHP with the app's list of disabled functions and expects that none of several ways to open
 * a socket gets through.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { disabledPhpFunctions, phpSettings } from './surroundings.ts';

/** Ways for PHP code to reach others, or to be reached, each with what it leaves when it worked. */
const WAYS = `
$place = fn() => socket_addrinfo_lookup('127.0.0.1', '0', ['ai_socktype' => SOCK_STREAM])[0];
$ways = [
  fn() => stream_socket_server('tcp://127.0.0.1:0'),
  fn() => socket_create(AF_INET, SOCK_STREAM, SOL_TCP),
  fn() => socket_create_listen(0),
  fn() => socket_addrinfo_bind($place()),
  fn() => socket_addrinfo_connect($place()),
  fn() => ftp_connect('127.0.0.1', 1),
];
foreach ($ways as $number => $way) {
  try { @$way(); echo $number, ' '; } catch (Error $error) {}
}`;

test.skipIf(spawnSync('php', ['-v']).status !== 0)('contained PHP opens no socket', () => {
  const settings = phpSettings({ disable_functions: disabledPhpFunctions });
  // A way prints its number unless it throws an `Error`, as a call of a disabled function does in
  // PHP 8. `0 ` would mean that the first one ran.
  const worked = execFileSync('php', [...settings, '-r', WAYS], { encoding: 'utf8' });
  expect(worked).toBe('');
});
