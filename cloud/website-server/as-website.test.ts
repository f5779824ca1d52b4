/*
 * Runs the shell text of AS_WEBSITE in a real `sh`, with small scripts in a temporary folder in
 * place of the programs that it meets. Each case puts its scripts first or alone on PATH, calls
 * `wp`, and tells from the printed text which program ran and with what. Windows is skipped, as
 * the scripts need a POSIX shell.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { AS_WEBSITE } from './as-website.ts';

/**
 * Fails without --allow-root and otherwise prints HTTP_HOST, so "bakery.example" can only come out
 * if the host of the website's address got into the environment.
 */
const AS_ROOT = `case " $* " in *" --allow-root "*) ;; *) exit 1 ;; esac
case "$*" in *"config get"*) echo '"live"' ;; *) echo "$HTTP_HOST" ;; esac`;

// In the first case "wp.phar option" is what php-8/php echoes of its arguments. The php beside the
// host's wp would print "It does not fit." instead.
test.skipIf(process.platform === 'win32').each([
  ['by a script of the host’s that runs "php"', 'php wp.phar "$@"', 'wp option', 'wp.phar option'],
  ['for its host also as root', AS_ROOT, 'wp --allow-root option', 'bakery.example'],
])('wp runs as the website does, %s', (_, wp, command, answer) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'as-website-')));
  const files = {
    'host/wp': `#!/bin/sh\n${wp}\n`,
    'host/php': '#!/bin/sh\necho It does not fit.\n',
    'php-8/php': '#!/bin/sh\necho "$@"\n',
    'website/wp-load.php': '',
    'website/wp-config.php': "<?php $_SERVER['HTTP_HOST'];",
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text, { mode: 0o755 });
  }
  const env = {
    PATH: `${folder}/host:${process.env.PATH}`,
    TRELLANE_PHP: join(folder, 'php-8/php'),
    TRELLANE_WEBSITE: `${folder}/website https://bakery.example`,
  };
  const run = execFileSync('sh', ['-c', `${AS_WEBSITE}\n${command}`], {
    cwd: join(folder, 'website'),
    env,
  });
  expect(run.toString().trim()).toBe(answer);
});

const OLDER = '#!/bin/sh\necho "mysqldump from 10.3-MariaDB"\n';

test.skipIf(process.platform === 'win32').each([
  ['lent, where it has only its older names', { mysqldump: OLDER }, 'from 10.3-MariaDB'],
  ['its own', { mysqldump: OLDER, 'mariadb-dump': '#!/bin/sh\necho own\n' }, 'own'],
  ['none, where it is MySQL', { mysqldump: '#!/bin/sh\necho 8.0\n' }, 'not found'],
])('the export of MariaDB that wp asks for is %s', (_, programs, answer) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'as-website-')));
  const [bin, rest] = [join(folder, 'bin'), join(folder, 'rest')];
  for (const made of [bin, rest]) mkdirSync(made);
  // Nothing else that this computer has may be found.
  for (const tool of ['sh', 'grep', 'mktemp', 'ln', 'rm']) {
    const place = execFileSync('sh', ['-c', `command -v ${tool}`]).toString();
    symlinkSync(place.trim(), join(bin, tool));
  }
  // A dump that runs makes wp end with 3. One that is not found leaves its 127 as the script's own
  // status, and 2>&1 brings the shell's message into the output that is read.
  const files = { ...programs, wp: '#!/bin/sh\nmariadb-dump 2>&1 && exit 3\n' };
  for (const [name, text] of Object.entries(files))
    writeFileSync(join(bin, name), text, { mode: 0o755 });
  const env = { PATH: bin, TMPDIR: rest, HOME: folder };
  // The closing echo also lets the shell end with 0, as execFileSync throws on any other status.
  const command = `${AS_WEBSITE}\nwp --path=shop db export -\necho "ended with $?"`;
  const said = execFileSync('sh', ['-c', command], { env }).toString();
  expect(said).toContain(answer);
  expect(said).toContain(`ended with ${answer === 'not found' ? 127 : 3}`);
  // TMPDIR points here, so a temporary folder left behind after wp fails would show.
  expect(readdirSync(rest)).toEqual([]);
});
