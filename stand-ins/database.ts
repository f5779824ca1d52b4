import { execFile } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { asOrdinaryAccount, ended, spawnBound } from './bound-process.ts';

const run = promisify(execFile);

export const DATABASE_SERVER = '/usr/sbin/mariadbd';

/** Small, since it holds small websites, and safe against a kill, as every database should be. */
const SETTINGS = [
  '--innodb-log-file-size=8M',
  '--innodb-buffer-pool-size=32M',
  '--innodb-data-file-path=ibdata1:4M:autoextend',
  '--innodb-autoextend-increment=4',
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

interface DatabaseOptions {
  folder: string;
  /** Its path has to be short. The server keeps its other passing files beside it. */
  socket: string;
  /** The one of its administrator, who has none at first. */
  password?: string;
  /** Whether it keeps a log of all changes, as MySQL does by itself. */
  hasLog?: boolean;
}

/** Runs the database server on a socket. */
export async function startDatabase(options: DatabaseOptions) {
  const { folder, socket, password = '', hasLog } = options;
  const place = dirname(socket);
  mkdirSync(place, { recursive: true, mode: 0o700 });
  const server = spawnBound(
    asOrdinaryAccount([
      DATABASE_SERVER,
      '--no-defaults',
      `--datadir=${folder}`,
      `--socket=${socket}`,
      `--pid-file=${join(place, 'db.pid')}`,
      `--tmpdir=${place}`,
      '--skip-networking',
      ...(hasLog ? ['--log-bin=changes', '--expire-logs-days=1'] : []),
      ...SETTINGS,
    ]),
    { stdio: ['ignore', 'ignore', 'pipe'] },
  );
  let report = '';
  server.stderr?.setEncoding('utf8').on('data', (text: string) => {
    report = (report + text).slice(-2000);
  });
  const query = async (statements: string) => {
    const args = ['--no-defaults', `--socket=${socket}`, '--user=root', '--batch'];
    const client = run('/usr/bin/mariadb', [...args, '--skip-column-names'], {
      env: { ...process.env, MYSQL_PWD: password },
    });
    // Not as an argument: passwords are among them.
    client.child.stdin?.on('error', () => {}).end(statements);
    return (await client).stdout.trim();
  };
  while (!(existsSync(socket) && (await query('SELECT 1').catch(() => '')) === '1')) {
    if (server.exitCode !== null)
      throw new Error(`The website’s database did not start. ${report.trim()}`);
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
