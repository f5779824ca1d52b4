// A PostgreSQL server of this test run's own, reached by a socket only and gone with the run.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chownSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import pg from 'pg';
import { openDatabase } from '../cloud/database/index.ts';
import { postgresPrograms } from './set-up.mjs';

export default async function setup(project) {
  const programs = postgresPrograms();
  // A socket's path has to be short, and the server's account must reach it.
  const folder = mkdtempSync('/tmp/pg-');
  const data = join(folder, 'data');
  const account = serverAccount();
  if (account.uid !== undefined) chownSync(folder, account.uid, account.gid);
  const options = { ...account, cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] };
  execFileSync(
    join(programs, 'initdb'),
    ['--no-sync', '--no-instructions', '--auth=trust', '--username=tests', '--encoding=UTF8', data],
    options,
  );
  const settings = [
    'listen_addresses=',
    'fsync=off',
    'full_page_writes=off',
    'wal_level=minimal',
    'max_wal_senders=0',
    'autovacuum=off',
    'max_connections=500',
    'log_min_messages=panic',
  ];
  const server = spawn(
    join(programs, 'postgres'),
    ['-D', data, '-k', folder, ...settings.flatMap((setting) => ['-c', setting])],
    options,
  );
  const ended = once(server, 'exit');
  const end = async () => {
    server.kill('SIGINT');
    await ended;
    rmSync(folder, { recursive: true, force: true });
  };
  const address = `postgresql://tests@localhost/postgres?host=${folder}`;
  await answering(address, server);
  // Every new database is a copy of this one, and has all tables already.
  const template = { kind: 'server', address: address.replace('/postgres?', '/template1?') };
  try {
    await (await openDatabase(template)).destroy();
  } catch (error) {
    await end();
    throw error;
  }
  project.provide('databaseServer', address);
  return end;
}

/** The server refuses to run as root. */
function serverAccount() {
  if (process.getuid?.() !== 0) return {};
  const number = (flag) => Number(execFileSync('id', [flag, 'postgres']));
  return { uid: number('-u'), gid: number('-g') };
}

async function answering(address, server) {
  for (;;) {
    const client = new pg.Client(address);
    try {
      await client.connect();
      return await client.end();
    } catch (error) {
      if (server.exitCode !== null) throw error;
      await delay(50);
    }
  }
}
