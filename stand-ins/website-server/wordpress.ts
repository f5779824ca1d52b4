import { execFile } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { DATABASE_SERVER, makeDatabaseFolder, startDatabase } from '../database.ts';

const run = promisify(execFile);

export const PHP = '/usr/bin/php';

/** Where the files lie that make a website of WordPress. */
export interface WordPressFiles {
  /** WordPress itself, as its makers publish it. */
  wordpress: string;
  /** This folder in the project: the PHP scripts, the theme and the plugins. */
  sources: string;
  /** Keeps what is made of them, for all who need it. */
  cache: string;
}

const cacheOf = (project: string) => join(project, 'node_modules/.cache');
/** WordPress's own files, where they can be had. */
export const publishedWordPress = (project: string) => join(cacheOf(project), 'wordpress');

/** What `npm start` and `npm test` install, where that can be had. */
export function installedWordPress(project: string) {
  const cache = cacheOf(project);
  const wordpress = publishedWordPress(project);
  const isThere = [PHP, DATABASE_SERVER, join(wordpress, 'wp-load.php')].every((file) =>
    existsSync(file),
  );
  return isThere ? { cache, wordpress } : undefined;
}

const DATABASE = 'harbor_bakery';
const ACCOUNT = 'harbor';
/** Stands in wp-config.php until it is known where the database listens. */
const SOCKET = '{socket}';

/** The website with its database as it was made once; a copy of both is a new website. */
export async function websiteTemplate(files: WordPressFiles): Promise<string> {
  const { wordpress, sources, cache } = files;
  const theme = join(sources, '../../shared/example-theme');
  const parts = [sources, theme, join(wordpress, 'wp-includes/version.php')];
  const template = join(cache, `harbor-bakery-${digestOf(parts)}`);
  if (existsSync(template)) {
    utimesSync(template, new Date(), new Date());
    return template;
  }

  mkdirSync(cache, { recursive: true });
  removeUnused(cache);
  const made = mkdtempSync(join(cache, 'making-'));
  const place = mkdtempSync(join(tmpdir(), 'db-'));
  const website = join(made, 'website');
  const databaseFolder = join(made, 'database');
  try {
    cpSync(wordpress, website, { recursive: true });
    const content = join(website, 'wp-content');
    cpSync(theme, join(content, 'themes/harbor'), {
      recursive: true,
    });
    cpSync(join(sources, 'harbor-bakery/plugins'), join(content, 'plugins'), { recursive: true });
    const password = randomBytes(12).toString('hex');
    writeFileSync(join(website, 'wp-config.php'), settings(password));
    writeFileSync(join(website, '.htaccess'), HTACCESS);

    await makeDatabaseFolder(databaseFolder);
    const database = await startDatabase({
      folder: databaseFolder,
      socket: join(place, 'db.sock'),
    });
    await database.query(
      `CREATE DATABASE ${DATABASE} CHARACTER SET utf8mb4; CREATE USER ${ACCOUNT}@localhost IDENTIFIED BY '${password}'; GRANT ALL ON ${DATABASE}.* TO ${ACCOUNT}@localhost`,
    );
    connectWebsite(website, database.socket);
    const scripts = join(sources, 'php');
    await run(
      PHP,
      ['-d', `auto_prepend_file=${join(scripts, 'internet.php')}`, join(scripts, 'install.php')],
      { cwd: website, env: { PATH: '/usr/bin:/bin', EXAMPLE_PASSWORD: password } },
    );
    await database.close();
    writeFileSync(
      join(website, 'wp-config.php'),
      readFileSync(join(website, 'wp-config.php'), 'utf8').replace(database.socket, SOCKET),
    );
    try {
      renameSync(made, template);
    } catch (error) {
      // Somebody else was quicker.
      if (!existsSync(template)) throw error;
    }
    return template;
  } finally {
    rmSync(made, { recursive: true, force: true });
    rmSync(place, { recursive: true, force: true });
  }
}

const DAY = 24 * 60 * 60_000;

/** Removes templates of former sources, which are large, and what was ended while it was made. */
function removeUnused(cache: string) {
  for (const name of readdirSync(cache).filter((entry) => /^(harbor-bakery|making)-/.test(entry))) {
    const usedAt = statSync(join(cache, name), { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - usedAt > DAY) rmSync(join(cache, name), { recursive: true, force: true });
  }
}

/** Puts a copy in a folder's place, whole or not at all. */
export function replaceFolder(template: string, folder: string) {
  const [beside, former] = [`${folder}.new`, `${folder}.former`];
  rmSync(beside, { recursive: true, force: true });
  cpSync(template, beside, { recursive: true });
  if (existsSync(folder)) renameSync(folder, former);
  renameSync(beside, folder);
  rmSync(former, { recursive: true, force: true });
}

/** After a kill between the two steps of it the former folder is put back. */
export function restoreFolder(folder: string) {
  const former = `${folder}.former`;
  if (!existsSync(folder) && existsSync(former)) renameSync(former, folder);
  rmSync(former, { recursive: true, force: true });
}

/** Tells the website where its database listens now. */
export function connectWebsite(website: string, socket: string) {
  const file = join(website, 'wp-config.php');
  const text = readFileSync(file, 'utf8');
  const connected = text.replace(/'localhost:[^']*'/, `'localhost:${socket}'`);
  if (connected === text) return;
  writeFileSync(`${file}.new`, connected);
  renameSync(`${file}.new`, file);
}

const settings = (password: string) => `<?php
define( 'DB_NAME', '${DATABASE}' );
define( 'DB_USER', '${ACCOUNT}' );
define( 'DB_PASSWORD', '${password}' );
define( 'DB_HOST', 'localhost:${SOCKET}' );
define( 'DB_CHARSET', 'utf8mb4' );
define( 'DB_COLLATE', '' );

${[
  'AUTH_KEY',
  'SECURE_AUTH_KEY',
  'LOGGED_IN_KEY',
  'NONCE_KEY',
  'AUTH_SALT',
  'SECURE_AUTH_SALT',
  'LOGGED_IN_SALT',
  'NONCE_SALT',
]
  .map((name) => `define( '${name}', '${randomBytes(32).toString('hex')}' );`)
  .join('\n')}

$table_prefix = 'wp_';

define( 'WP_DEBUG', false );

if ( ! defined( 'ABSPATH' ) ) {
	define( 'ABSPATH', __DIR__ . '/' );
}

require_once ABSPATH . 'wp-settings.php';
`;

const HTACCESS = `# BEGIN WordPress
<IfModule mod_rewrite.c>
RewriteEngine On
RewriteBase /
RewriteRule ^index\\.php$ - [L]
RewriteCond %{REQUEST_FILENAME} !-f
RewriteCond %{REQUEST_FILENAME} !-d
RewriteRule . /index.php [L]
</IfModule>
# END WordPress
`;

/** Changes with every file that the template is made of. */
function digestOf(paths: readonly string[]): string {
  const hash = createHash('sha256');
  const add = (path: string) => {
    const entries = readEntries(path);
    if (!entries) hash.update(readFileSync(path));
    else for (const name of entries) add(join(path, hash.update(name) && name));
  };
  for (const path of paths) add(path);
  return hash.digest('hex').slice(0, 12);
}

function readEntries(path: string): string[] | undefined {
  try {
    return readdirSync(path).sort();
  } catch {
    return undefined;
  }
}
