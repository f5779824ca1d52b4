import { execFile } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { ended, spawnBound } from '../bound-process.ts';

const run = promisify(execFile);

export const DATABASE_SERVER = '/usr/sbin/mariadbd';

/** The server refuses the administrator; in a room of its own the same account has another name. */
const asOrdinaryAccount = (command: string[]) =>
  userInfo().uid === 0
    ? ['/usr/bin/unshare', '--user', '--map-user=nobody', '--map-group=nogroup', '--', ...command]
    : command;

/** Small, since it holds small websites, and safe against a kill, as every database should be. */
const SETTINGS = [
  '--innodb-log-file-size=8M',
  '--innodb-buffer-pool-size=32M',
  '--innodb-data-file-path=ibdata1:4M:autoextend',
  '--performance-schema=OFF',
  // The kernel's newer way of it can leave a server hanging that was told to end.
  '--innodb-use-native-aio=OFF',
];

export async function makeDatabaseFolder(folder: string) {
  const [program = '', ...args] = asOrdinaryAccount([
    '/usr/bin/mariadb-install-db',
    '--no-defaults',
    `--datadir=${folder}`,
    '--auth-root-authentication-method=normal',
    '--skip-test-db',
    ...SETTINGS,
  ]);
  await run(program, args);
}

/** Runs the database server on a socket in `place`, whose path has to be short. */
export async function startDatabase({ folder, place }: { folder: string; place: string }) {
  mkdirSync(place, { recursive: true, mode: 0o700 });
  const socket = join(place, 'db.sock');
  const server = spawnBound(
    asOrdinaryAccount([
      DATABASE_SERVER,
      '--no-defaults',
      `--datadir=${folder}`,
      `--socket=${socket}`,
      `--pid-file=${join(place, 'db.pid')}`,
      `--tmpdir=${place}`,
      '--skip-networking',
      ...SETTINGS,
    ]),
    { stdio: ['ignore', 'ignore', 'pipe'] },
  );
  let report = '';
  server.stderr?.setEncoding('utf8').on('data', (text: string) => {
    report = (report + text).slice(-2000);
  });
  const query = (statements: string) =>
    run('/usr/bin/mariadb', [
      '--no-defaults',
      `--socket=${socket}`,
      '--user=root',
      '--batch',
      '--skip-column-names',
      `--execute=${statements}`,
    ]).then(({ stdout }) => stdout.trim());
  while (!(existsSync(socket) && (await query('SELECT 1').catch(() => '')) === '1')) {
    if (server.exitCode !== null)
      throw new Error(`The database of the example website did not start. ${report.trim()}`);
    await pause(50);
  }
  return {
    socket,
    query,
    async close() {
      server.kill();
      await ended(server);
    },
  };
}
