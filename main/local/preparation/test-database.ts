/*
 * Runs a real MariaDB server for tests. Importing it already builds an app folder with a script
 * and looks up the programs in it, so a test can ask `hasPrograms` before it starts a server.
 * `startDatabaseServer` borrows the server of a restore check and keeps that check waiting until
 * `stop` is called.
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { createRestoreCheck } from '../../copies/database/index.ts';
import type { RestoredDatabase } from '../../copies/jobs/index.ts';
import { type LocalProvider, type LocalRuntimeEnvironment, localPrograms } from '../app/index.ts';

export const sandboxLauncher = resolve('stand-ins/sandbox/launcher.pl');
/**
 * Quotes, a backslash, a space and a `#` each have a meaning in MySQL option files, so careless
 * quoting shows up.
 */
const PASSWORD = 'odd "pass\\word" #1';

const folder = await mkdtemp(join(tmpdir(), 'app-'));
execFileSync(process.execPath, ['scripts/local-app.mjs', join(folder, 'Local.app')]);
const programs = localPrograms(join(folder, 'Local.app'));
const database = await programs.database();
const php = await programs.php();
/** PHP and MariaDB may be missing on a computer. */
export const hasPrograms = Boolean(database && php);

/** A website's database server as Local runs it, with Local's answer about its administrator. */
export async function startDatabaseServer() {
  if (!database || !php) throw new Error('There is no database server here.');
  const sql = join(folder, 'empty.sql');
  await writeFile(sql, 'CREATE TABLE one (id INT);');
  const ending = new AbortController();
  let ended: Promise<unknown> = Promise.resolve();
  // The check's callback hands the server out and then waits for the abort, so the check can't end
  // while a test uses it. A failure before that rejects this promise.
  const server = await new Promise<RestoredDatabase>((started, failed) => {
    ended = createRestoreCheck(sandboxLauncher)(sql, database, undefined, async (restored) => {
      started(restored);
      await new Promise((stop) => ending.signal.addEventListener('abort', stop));
    }).catch(failed);
  });
  // SQL reads a backslash as an escape, so `pass\word` is sent as `pass\\word`. A single quote in
  // the password would need escaping as well.
  await server.query(
    `CREATE USER admin@localhost IDENTIFIED BY '${PASSWORD.replaceAll('\\', '\\\\')}'; GRANT ALL ON *.* TO admin@localhost WITH GRANT OPTION`,
  );
  const runtime: LocalRuntimeEnvironment = {
    wordpress: '',
    php,
    mysql: database.client,
    mysqlArgs: [
      '--defaults-file=/dev/null',
      '--protocol=SOCKET',
      '--host=localhost',
      `--socket=${server.socket}`,
      '--local-infile=0',
    ],
    wpCli: programs.wpCli,
    environment: { PATH: `${dirname(php)}:/usr/bin:/bin` },
  };
  // The provider spreads this object at each call. A test that changes `account.password` changes
  // Local's next answer, but not the server.
  const account = { password: PASSWORD };
  const provider: LocalProvider = async ({ variables }) => ({
    data: { site: { id: variables?.id, mysql: { user: 'admin', ...account } } },
  });
  return {
    query: server.query,
    runtime,
    provider,
    account,
    // The abort comes first, since `ended` can't settle before the callback returns.
    async stop() {
      ending.abort();
      await ended;
    },
  };
}
