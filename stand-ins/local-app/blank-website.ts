/*
 * Prepares a WordPress website in two steps. layOutWebsite writes the files, the configuration and
 * a database without tables, running the database only for as long as that takes. installWordPress
 * comes after it, once the website runs, and hands the details of the site to a PHP script that
 * does the installing.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { makeDatabaseFolder, startDatabase } from '../database.ts';
import { DATABASE_ADMINISTRATOR, type SitePlaces, TEMPLATES } from './interface.ts';

/**
 * For installWordPress. In layOutWebsite the name `run` means a folder from SitePlaces instead.
 */
const run = promisify(execFile);
const DATABASE = 'local';

/** Lays out the files of a new website, and its empty database. What an interrupted attempt has left is replaced. */
export async function layOutWebsite(
  { webRoot, templates, run, database, sockets }: SitePlaces,
  { wordpress, theme }: { wordpress: string; theme: string },
  databasePassword: string,
) {
  rmSync(run, { recursive: true, force: true });
  for (const kind of ['nginx', 'php'] as const) {
    mkdirSync(templates[kind], { recursive: true });
    writeFileSync(join(templates[kind], TEMPLATES[kind].name), TEMPLATES[kind].text);
  }
  // Copying merges into an existing folder, so files of an earlier attempt would remain without
  // this.
  rmSync(webRoot, { recursive: true, force: true });
  await cp(wordpress, webRoot, { recursive: true });
  await cp(theme, join(webRoot, 'wp-content/themes/blank'), { recursive: true });
  writeFileSync(join(webRoot, 'wp-config.php'), settings(databasePassword));

  mkdirSync(dirname(database), { recursive: true, mode: 0o700 });
  await makeDatabaseFolder(database);
  const server = await startDatabase({ folder: database, socket: sockets.database });
  const account = `${DATABASE_ADMINISTRATOR}@localhost`;
  // The password goes between single quotes here and in wp-config.php as it is, so it must contain
  // no quote or backslash.
  await server.query(
    `CREATE DATABASE ${DATABASE} CHARACTER SET utf8mb4; ALTER USER ${account} IDENTIFIED BY '${databasePassword}'`,
  );
  // The folder has to be released before the website's own database can start on it.
  await server.close();
}

interface NewWebsite {
  name: string;
  domain: string;
  user: string;
  password: string;
  email: string;
}

/** Fills the database of a website that runs. */
export async function installWordPress(
  { webRoot, conf }: SitePlaces,
  { php, script }: { php: string; script: string },
  website: NewWebsite,
) {
  // `env` replaces the whole environment, so PHP sees just these two variables. PHPRC tells it
  // where to look for php.ini.
  const install = run(php, [script], {
    cwd: webRoot,
    env: { PATH: '/usr/bin:/bin', PHPRC: join(conf, 'php') },
  });
  // The details travel through standard input, which keeps the password out of the process's
  // arguments. A script that exits early can break the pipe, and that error would end this program
  // if nobody listened; the failure itself still arrives through `await install`.
  install.child.stdin?.on('error', () => {}).end(JSON.stringify(website));
  await install;
}

/**
 * Gives eight constants, a KEY and a SALT for each name, such as AUTH_KEY and AUTH_SALT. Each has
 * 64 hex characters of its own, drawn anew at every call.
 */
const settings = (password: string) => `<?php
define( 'DB_NAME', '${DATABASE}' );
define( 'DB_USER', '${DATABASE_ADMINISTRATOR}' );
define( 'DB_PASSWORD', '${password}' );
define( 'DB_HOST', 'localhost' );
define( 'DB_CHARSET', 'utf8mb4' );
define( 'DB_COLLATE', '' );

${['AUTH', 'SECURE_AUTH', 'LOGGED_IN', 'NONCE']
  .flatMap((name) => [`${name}_KEY`, `${name}_SALT`])
  .map((name) => `define( '${name}', '${randomBytes(32).toString('hex')}' );`)
  .join('\n')}

$table_prefix = 'wp_';

define( 'WP_ENVIRONMENT_TYPE', 'local' );

if ( ! defined( 'ABSPATH' ) ) {
	define( 'ABSPATH', __DIR__ . '/' );
}

require_once ABSPATH . 'wp-settings.php';
`;
