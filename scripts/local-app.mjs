// Puts the programs of the stand-in for the Local app where that has them. `node scripts/local-app.mjs FOLDER`
// does it by hand.
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { root } from './set-up.mjs';

const SOURCES = join(root, 'stand-ins/local-app');
const ARCHITECTURE = process.arch === 'arm64' ? 'darwin-arm64' : 'darwin';
/** Copies, since the app takes no links in the place of programs. */
const PROGRAMS = {
  [`lightning-services/mysql-8.4.0+2/bin/${ARCHITECTURE}/bin/mysqld`]: join(SOURCES, 'mysqld'),
  [`lightning-services/mysql-8.4.0+2/bin/${ARCHITECTURE}/bin/mysql`]: join(SOURCES, 'mysql'),
  [`lightning-services/php-8.2.29+0/bin/${ARCHITECTURE}/bin/php`]: '/usr/bin/php',
};

/** Tells whether it stands: the programs that it is made of may be missing. */
export function placeLocalApp(folder) {
  if (
    !['/usr/sbin/mariadbd', '/usr/bin/mariadb', ...Object.values(PROGRAMS)].every((file) =>
      existsSync(file),
    )
  )
    return false;
  const resources = join(folder, 'Contents/Resources/extraResources');
  for (const [place, source] of Object.entries(PROGRAMS)) {
    const program = join(resources, place);
    mkdirSync(dirname(program), { recursive: true });
    copyFileSync(source, program);
    chmodSync(program, 0o755);
  }
  mkdirSync(join(resources, 'bin/wp-cli'), { recursive: true });
  writeFileSync(join(resources, 'bin/wp-cli/wp-cli.phar'), wpCli());
  return true;
}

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
  console.error('PHP and MariaDB are needed for that.');
