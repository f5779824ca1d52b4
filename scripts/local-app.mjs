// Puts the programs of the stand-in for the Local app where that has them, and finds it a home. `node scripts/local-app.mjs FOLDER`
// does it by hand.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { phpFpm, root } from './set-up.mjs';

const SOURCES = join(root, 'stand-ins/local-app');
const ARCHITECTURE = process.arch === 'arm64' ? 'darwin-arm64' : 'darwin';
/** Copies, since the app takes no links in the place of programs. */
const programs = () => ({
  [`lightning-services/mysql-8.4.0+2/bin/${ARCHITECTURE}/bin/mysqld`]: join(SOURCES, 'mysqld'),
  [`lightning-services/mysql-8.4.0+2/bin/${ARCHITECTURE}/bin/mysql`]: join(SOURCES, 'mysql'),
  [`lightning-services/php-8.2.29+0/bin/${ARCHITECTURE}/bin/php`]: '/usr/bin/php',
  [`lightning-services/php-8.2.29+0/bin/${ARCHITECTURE}/sbin/php-fpm`]: phpFpm(),
  'bin/wp-cli/posix/wp': join(SOURCES, 'wp'),
});

/** The longest home folder in which the app's sockets have a path that the system takes. */
const LONGEST_HOME = 41;

/** The home folder of the person whose Local app it is: not their own, which gets no "Local Sites" from us. */
export function localHome() {
  const here = join(root, '.trellane/local');
  if (Buffer.byteLength(here) <= LONGEST_HOME) return here;
  const mark = createHash('sha256').update(root).digest('hex').slice(0, 6);
  return join(realpathSync(homedir()), `.trellane-local-${mark}`);
}

/** Tells whether it stands: the programs that it is made of may be missing. */
export function placeLocalApp(folder) {
  const own = Object.entries(programs());
  const others = ['/usr/sbin/mariadbd', '/usr/bin/mariadb', '/usr/sbin/nginx'];
  if (![...others, ...own.map(([, source]) => source)].every((file) => file && existsSync(file)))
    return false;
  const resources = join(folder, 'Contents/Resources/extraResources');
  for (const [place, source] of own) {
    const program = join(resources, place);
    mkdirSync(dirname(program), { recursive: true });
    // One that runs can't be written to.
    copyFileSync(source, `${program}.new`);
    chmodSync(`${program}.new`, 0o755);
    renameSync(`${program}.new`, program);
  }
  writeFileSync(join(resources, 'bin/wp-cli/wp-cli.phar'), wpCli());
  writeFileSync(join(resources, 'bin/wp-cli/config.yaml'), 'color: false\n');
  return true;
}

/** Runs the app that was placed there. It ends with this process. */
export const openLocalApp = (folder) =>
  spawn(process.execPath, [join(root, 'dist/stand-ins/local-app.js'), localHome(), folder, root], {
    stdio: ['pipe', 'inherit', 'inherit'],
  });

/** The example's WP-CLI as one file, as the real one is: the sandbox lets PHP read no other. */
function wpCli() {
  const folder = join(root, 'stand-ins/website-server/php');
  const part = (name) => {
    const text = readFileSync(join(folder, name), 'utf8').replace(
      /require __DIR__ \. '\/([\w-]+\.php)'/g,
      (_, inner) => `part( '${inner}' )`,
    );
    parts[name] ??= Buffer.from(text).toString('base64');
    for (const [, inner] of text.matchAll(/\bpart\( '([\w-]+\.php)' \)/g)) part(inner);
  };
  const parts = {};
  part('wp.php');
  const list = Object.entries(parts).map(([name, text]) => `'${name}' => '${text}'`);
  return `<?php
const PARTS = array( ${list.join(', ')} );
function part( $name ) { return eval( '?>' . base64_decode( PARTS[ $name ] ) ); }
eval( '?>' . base64_decode( PARTS['wp.php'] ) );
`;
}

if (process.argv[1] === fileURLToPath(import.meta.url) && !placeLocalApp(process.argv[2]))
  console.error('PHP, MariaDB and nginx are needed for that.');
