import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { lookToConnect } from './wp-cli.ts';

/** It is what PHP runs here: a script whose first line names it. */
const WP = `#!/usr/bin/env php
case $* in core*) echo 6.9 ;; cli*) echo WP-CLI 2.12.0 ;; option*) echo https://shop.example ;; *) pwd ;; esac`;
/** Says how old it is and whether a download is the known one, and runs scripts. */
const php = (isOld: boolean, isKnown = true) => `#!/bin/sh
case $2 in
  *PHP_VERSION_ID*) exit ${isOld ? 0 : 1} ;;
  *hash_file*) exit ${isKnown ? 0 : 1} ;;
  *6*7*) echo 42 ;;
  *) ${isOld ? 'exit 255' : 'exec sh "$@"'} ;;
esac`;

const found = { wordpress: '6.9', wpCli: '2.12.0', home: 'https://shop.example' };
const lacksIt = { problem: expect.stringContaining('has no WP-CLI for this account') };

test.skipIf(process.platform === 'win32').each([
  ['gets its own', 'site/wp-config.php', php(false), 'php', found],
  ['gets its own by the website’s PHP', 'wp-config.php', php(true), 'php8', found],
  [
    'is told where its PHP is too old',
    'site/wp-config.php',
    php(true),
    'php',
    { problem: expect.stringContaining('is too old for WP-CLI') },
  ],
  [
    'gets no other file than the known one',
    'site/wp-config.php',
    php(false, false),
    'php',
    lacksIt,
  ],
])('an account without WP-CLI %s', async (_, settings, own, phpBinary, answer) => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'account-')));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const files = {
    [settings]: '<?php',
    'site/wp-load.php': '<?php',
    'bin/php': own,
    'bin/php8': php(false),
    'bin/curl': `#!/bin/sh\nwhile [ "$1" != -o ]; do shift; done\ncat >"$2" <<"END"\n${WP}\nEND`,
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), `${content}\n`, { mode: 0o755 });
  }
  type Place = { folder: string; php: string };
  const run = async (place: Place, { command }: { command: string }) => {
    const env = { HOME: home, PATH: `${home}/bin:/usr/bin:/bin`, TRELLANE_PHP: place.php };
    const shell = `PATH=$PATH:$HOME/.trellane/bin\n${command}`;
    const ended = spawn('sh', ['-c', shell], { cwd: resolve(home, place.folder), env });
    const code = new Promise((done) => ended.on('close', done));
    const [stdout, exitCode] = await Promise.all([text(ended.stdout), code]);
    return { exitCode, stdout, stderr: '' };
  };
  const installation = { sitePath: join(home, 'site'), phpBinary };
  const look = () => lookToConnect({ servers: { run } } as never, {} as never, installation);
  // Two websites of an account are connected at once.
  expect(await Promise.all([look(), look()])).toEqual([answer, answer]);
  const tools = join(home, '.trellane/bin');
  expect(existsSync(tools) ? readdirSync(tools) : []).toEqual(answer === found ? ['wp'] : []);
});
