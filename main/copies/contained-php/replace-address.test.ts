/*
 * Runs the PHP that replaces addresses for real, in two ways. The first test sends single values
 * through `trellane_moved` with the map of `movedAddresses` and compares what comes back. The
 * second writes an SQL file, has `createRestoreCheck` offer it as a running database, runs
 * `movingProgram` there through WordPress's database code and reads the rows back. The programs
 * for the second are prepared while the module loads, since its condition needs to know whether
 * there are any.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { localPrograms } from '../../local/app/index.ts';
import { createRestoreCheck } from '../database/index.ts';
import program from './replace-address.php?raw';
import { movedAddresses, movingProgram } from './replace-address.ts';

/**
 * `php -r` takes code without an opening tag, so that is cut off. The values come as a JSON list
 * on standard input, the map as the first argument, and the moved list goes out as JSON in the
 * same order.
 */
const MOVE = `${program.replace('<?php', '')}
foreach (json_decode(stream_get_contents(STDIN)) as $value)
  $moved[] = trellane_moved($value, json_decode($argv[1], true));
echo json_encode($moved);`;

const live = 'https://bakery.example';
const local = 'http://bakery.local';
const serialised = (text: string) => `a:1:{s:3:"url";s:${Buffer.byteLength(text)}:"${text}";}`;
/** As PHP writes JSON. */
const json = (value: unknown) => JSON.stringify(value).replaceAll('/', '\\/');

// Without PHP the status is null, which isn't 0 either, so the test is skipped.
test.skipIf(spawnSync('php', ['-v']).status !== 0)(
  'an address is another one wherever a website’s database names it, and every value stays whole',
  () => {
    // Each function puts an address into one form of storage. Called with the new address it also
    // gives the expected value, with lengths worked out afresh. The last one is cut off and its
    // length is wrong; there the address moves and the 3 stays.
    const places = [
      (address: string) => `<a href="${address}/menu">é</a> <a href='${address}'>`,
      (address: string) => serialised(`é ${address}/menu`),
      (address: string) => json({ page: `${address}/menu`, title: 'é' }),
      (address: string) => json({ settings: serialised(`é "${address}/menu"`), more: address }),
      (address: string) => serialised(json({ url: address })),
      (address: string) => serialised(serialised(address)),
      (address: string) => `s:3:"${address}`,
    ];
    // These have to come back as they were: the host without slashes before it, another host, and
    // a length that doesn't fit its text.
    const others = ['ann@bakery.example', serialised('//other.example'), 's:99:\\"a\\";'];
    const former = places.flatMap((put) => [live, 'http://bakery.example'].map(put));
    const moved = execFileSync(
      'php',
      ['-r', MOVE, '--', JSON.stringify(movedAddresses(live, local))],
      {
        encoding: 'utf8',
        input: JSON.stringify([
          ...former,
          ...places.map((put) => put('//bakery.example')),
          ...others,
        ]),
      },
    );
    // Both protocols end at the same local address, hence each place twice. An address without a
    // protocol gets none.
    expect(JSON.parse(moved)).toEqual([
      ...places.flatMap((put) => [put(local), put(local)]),
      ...places.map((put) => put('//bakery.local')),
      ...others,
    ]);
  },
);

/** WordPress's own way to its database, without the rest of it. */
const DATABASE = `define('SHORTINIT', true);
define('ABSPATH', $argv[3] . '/');
define('DB_HOST', 'localhost:' . $argv[1]);
define('DB_NAME', $argv[2]);
define('DB_USER', 'root');
define('DB_PASSWORD', '');
define('DB_CHARSET', 'utf8mb4');
$table_prefix = 'wp_';
require ABSPATH . 'wp-settings.php';`;

const folder = mkdtempSync(join(tmpdir(), 'replace-'));
execFileSync(process.execPath, ['scripts/local-app.mjs', join(folder, 'Local.app')]);
const runtime = await localPrograms(join(folder, 'Local.app')).database();
/** As `npm test` installs it, where that can be had. */
const wordpress = resolve('node_modules/.cache/wordpress');

test.runIf(runtime && existsSync(wordpress))(
  'an address in any letters moves, also where the database works texts out by itself or holds them but once',
  async () => {
    if (!runtime) return;
    const bakery = 'https://пекарня.укр';
    const file = join(folder, 'database.sql');
    // One after another, they would take minutes.
    const visits = Array.from({ length: 20_000 }, (_, index) => `('${bakery}/${index}')`);
    // Each table holds one difficulty: a stored column that the database computes from `text`, two
    // links that would both become the same unique address, an ASCII key beside Cyrillic text, and
    // rows without a key that differ only in the case of a letter.
    writeFileSync(
      file,
      `CREATE TABLE posts (id INT PRIMARY KEY, text TEXT, start VARCHAR(40) AS (LEFT(text, 40)) STORED) CHARSET utf8mb4;
INSERT INTO posts (id, text) VALUES (1, '${bakery}/menu');
CREATE TABLE links (id INT PRIMARY KEY, url VARCHAR(99) UNIQUE) CHARSET utf8mb4;
INSERT INTO links VALUES (1, '${bakery}/'), (2, 'http://пекарня.укр/'), (3, '${bakery}/menu');
CREATE TABLE events (id CHAR(9) CHARACTER SET ascii PRIMARY KEY, text TEXT) CHARSET utf8mb4;
INSERT INTO events VALUES ('a', 'Меню: ${bakery}/menu');
CREATE TABLE pictures (url TEXT) CHARSET utf8mb4;
INSERT INTO pictures VALUES ('${bakery}/Rye.jpg'), ('${bakery}/rye.jpg');
CREATE TABLE visits (page TEXT) CHARSET utf8mb4;
INSERT INTO visits VALUES ${visits.join()};
CREATE VIEW all_texts AS SELECT DISTINCT text FROM posts;
`,
    );
    const code = DATABASE + movingProgram(bakery, local);
    const found: unknown[] = [];
    const verify = createRestoreCheck(resolve('stand-ins/sandbox/launcher.pl'));
    await verify(file, runtime, undefined, async ({ socket, database, query }) => {
      const { status, stderr, stdout } = spawnSync(
        'php',
        ['-r', code, '--', socket, database, wordpress],
        { encoding: 'utf8', timeout: 60_000 },
      );
      // Whatever PHP prints is compared with an empty text, so a mere warning fails the test even
      // when the status is 0.
      found.push(status, stdout + stderr, await query('SELECT text, start FROM posts'));
      found.push(await query('SELECT text FROM events'), await query('SELECT url FROM pictures'));
      found.push(await query(`SELECT COUNT(*) FROM visits WHERE page LIKE '${local}/%'`));
      found.push(await query(`SELECT url FROM links WHERE url LIKE '${local}%' ORDER BY url`));
    });
    expect(found).toEqual([
      0,
      '',
      `${local}/menu\t${local}/menu\n`,
      `Меню: ${local}/menu\n`,
      `${local}/Rye.jpg\n${local}/rye.jpg\n`,
      '20000\n',
      `${local}/\n${local}/menu\n`,
    ]);
  },
);
