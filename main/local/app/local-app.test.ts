/*
 * Tries the lookups of this folder on a temporary home: questions to the Local app over a real web
 * server, bounded reading, router addresses, and the search for programs. Every test gets a fresh
 * `home`, and servers put in `closing` end before it is removed. Programs are empty files, because
 * the code looks at their names, kinds and modes and runs none of them.
 */
import { once } from 'node:events';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer as createWebServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { boundedJson, isLocalRouterUrl, LOCAL_QUERIES, localApi, localRuntime } from './index.ts';
import { architecture, localPrograms } from './programs.ts';

const closing: (() => void)[] = [];
let home: string;
// The real path is needed because `localRuntime` compares folders with their real paths, and
// `/tmp` is a link on macOS.
beforeEach(() => {
  // A socket's path has to be short.
  home = realpathSync(mkdtempSync('/tmp/la-'));
});
afterEach(() => {
  // `splice(0)` empties the list as it is read, so no server is closed again after the next test.
  for (const close of closing.splice(0)) close();
  rmSync(home, { recursive: true });
});

/**
 * Makes the folders on the way and answers the path, for use inside other calls. The mode counts
 * only when the file is new.
 */
function write(file: string, text = '', mode = 0o600) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text, { mode });
  return file;
}

/**
 * A function, since `home` changes with every test.
 */
const data = () => join(home, 'Library/Application Support/Local');

test('Local is asked with its own word, and a refusal or too much of an answer fails', async () => {
  // The missing connection file must come through with its own code, which is how a caller can
  // tell that Local does not run.
  await expect(localApi(home, { query: LOCAL_QUERIES.sites })).rejects.toMatchObject({
    code: 'ENOENT',
  });
  // An empty `errors` list is no refusal. The server reads this variable at each request, so later
  // steps change the answer by assigning it.
  let reply = '{"data":{"sites":[]},"errors":[]}';
  const server = createWebServer((request, answer) => {
    answer.statusCode = request.headers.authorization === 'Bearer word' ? 200 : 401;
    answer.end(reply);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  closing.push(() => server.close());
  const { port } = server.address() as AddressInfo;
  const info = join(data(), 'graphql-connection-info.json');
  const ask = (authToken = 'word') => {
    write(info, JSON.stringify({ port, authToken }));
    return localApi(home, { query: LOCAL_QUERIES.sites });
  };
  expect(await ask()).toMatchObject({ data: { sites: [] } });
  await expect(ask('other')).rejects.toThrow('Local API unavailable');
  reply = '{"errors":[{"message":"No."}]}';
  await expect(ask()).rejects.toThrow('Local API rejected this operation');
  // With its two quotes the text is exactly 2,097,152 bytes, the most that is allowed. The space
  // added next keeps it valid JSON but makes it one byte too long.
  reply = JSON.stringify('x'.repeat(2 * 1024 * 1024 - 2));
  expect(await ask()).toHaveLength(2 * 1024 * 1024 - 2);
  reply += ' ';
  await expect(ask()).rejects.toThrow('Local response too large');
});

test('a small file is read up to its bound, and never by a link', async () => {
  const file = write(join(home, 'file'), '"four"');
  // The text is six bytes with its quotes, so a bound of six passes and five fails.
  expect(await boundedJson(file, 6)).toBe('four');
  await expect(boundedJson(file, 5)).rejects.toThrow('Invalid metadata');
  symlinkSync(file, join(home, 'link'));
  await expect(boundedJson(join(home, 'link'), 6)).rejects.toMatchObject({ code: 'ELOOP' });
});

// Port 80 passes because `URL` drops the default port of http. The name with a final dot fails
// because splitting it leaves an empty last label.
test.each([
  ['http://bakery.local/', true],
  ['http://bakery.local:80/', true],
  ['http://bakery.local:8080/', false],
  ['https://bakery.local/', false],
  ['http://127.0.0.1/', false],
  ['http://bakery.local./', false],
  ['http://-bakery.local/', false],
  ['http://bakery.local/shop', false],
  ['http://bakery.local/?a', false],
  ['http://ann@bakery.local/', false],
])('%s is served by Local’s router: %s', (address, served) => {
  expect(isLocalRouterUrl(new URL(address))).toBe(served);
});

test('backups are checked with whichever build of the database it brings', async () => {
  const app = join(home, 'Local.app');
  const { database } = localPrograms(app);
  expect(await database()).toBeNull();
  const folder = join(app, 'Contents/Resources/extraResources/lightning-services');
  const program = (build: string, name: string) =>
    join(folder, build, 'bin', architecture(), 'bin', name);
  for (const build of ['mysql-8.0.35+9', 'mysql-8.0.35+10'])
    for (const name of ['mysqld', 'mysql']) write(program(build, name));
  // The newest build lacks `mysqld`, so it is passed over. Of the others, `+10` comes before `+9`
  // because numbers are compared as numbers.
  write(program('mysql-9.1.0+1', 'mysql'));
  expect(await database()).toEqual({
    server: program('mysql-8.0.35+10', 'mysqld'),
    client: program('mysql-8.0.35+10', 'mysql'),
  });
});

// Any 8.2 build goes before newer versions, and 8.2.30 before 8.2.9. In the second case 8.20.1 is
// no 8.2 build, as the prefix ends in a dot; it wins only as the newest of all.
test.each([
  [['php-8.4.10+0', 'php-8.2.9+1', 'php-8.2.30+0', 'php-7.4.30+6'], 'php-8.2.30+0'],
  [['php-8.4.10+0', 'php-8.10.1+0', 'php-8.20.1+0'], 'php-8.20.1+0'],
  [[], null],
])('of %j copied websites run with %s', async (builds, chosen) => {
  const app = join(home, 'Local.app');
  const resources = join(app, 'Contents/Resources/extraResources');
  const program = (build: string) =>
    join(resources, 'lightning-services', build, 'bin', architecture(), 'bin/php');
  for (const build of builds) write(program(build));
  // Builds alone are not enough: without WP-CLI there is no PHP to answer.
  expect(await localPrograms(app).php()).toBeNull();
  write(join(resources, 'bin/wp-cli/wp-cli.phar'));
  expect(await localPrograms(app).php()).toBe(chosen && program(chosen));
});

/** A running website as Local keeps it. */
async function runningSite() {
  const resources = join(home, 'resources');
  const site = {
    id: 'a1',
    name: 'Bakery',
    domain: 'bakery.local',
    path: '~/Local Sites/bakery',
    url: 'http://bakery.local',
    status: 'running',
  };
  const run = join(data(), 'run/a1');
  const program = (folder: string, build: string, name: string) =>
    write(join(folder, 'lightning-services', build, 'bin', architecture(), 'bin', name), '', 0o755);
  write(join(home, 'Local Sites/bakery/app/public/index.php'));
  for (const file of ['php/php.ini', 'mysql/my.cnf']) write(join(run, 'conf', file));
  for (const file of ['wp-cli.phar', 'config.yaml']) write(join(resources, 'bin/wp-cli', file));
  // The person's packages hold `+2` and `+10`, and the app's own hold `+11`. `+10` must win, since
  // the folder counts before the build number.
  program(data(), 'mysql-8.0.35+2', 'mysql');
  const mysql = program(data(), 'mysql-8.0.35+10', 'mysql');
  program(resources, 'mysql-8.0.35+11', 'mysql');
  const php = program(resources, 'php-8.2.29+0', 'php');
  mkdirSync(join(run, 'mysql'));
  const socket = createServer().listen(join(run, 'mysql/mysqld.sock'));
  await once(socket, 'listening');
  closing.push(() => socket.close());
  // PHP names its exact build, while the database leaves it open, so any build of 8.0.35 fits. The
  // service without a role is ignored.
  const services = [
    { name: 'php', version: '8.2.29+0', role: 'php' },
    { name: 'mysql', version: '8.0.35', role: 'db' },
    { name: 'mailpit', version: '1', role: null },
  ];
  const details = {
    ...site,
    services,
    paths: { webRoot: join(home, 'Local Sites/bakery/app/public'), conf: join(run, 'conf') },
  };
  // `answer` replaces parts of what Local reports, while the selected `site` stays the same.
  const find = (answer: object = {}) =>
    localRuntime(home, resources, site, async () => ({
      data: { site: { ...details, ...answer } },
    }));
  return { find, services, php, mysql };
}

test('a running website’s own programs are found, the newest build in the person’s own packages first', async () => {
  const { find, services, php, mysql } = await runningSite();
  expect(await find()).toMatchObject({ php, mysql });
  await expect(find({ status: 'halted' })).rejects.toThrow('Provider selection changed');
  await expect(find({ services: [...services, services[1]] })).rejects.toThrow(
    'Unsupported service',
  );
  await expect(find({ paths: { webRoot: home, conf: home } })).rejects.toThrow(
    'Provider configuration changed',
  );
  // The chosen build can no longer be executed. The search must fail here and not fall back to
  // `+2`.
  chmodSync(mysql, 0o644);
  await expect(find()).rejects.toThrow('Provider runtime changed');
});
