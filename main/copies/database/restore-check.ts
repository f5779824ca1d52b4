import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { standingAt } from '../../base/files/index.ts';
import { startKeeper } from '../../base/keeper/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import {
  CopyDatabaseError,
  type CopyDatabaseRuntime,
  type RestoredDatabase,
} from '../jobs/index.ts';
import { demandLastLine, demandTables } from './completeness.ts';
import { importable } from './importable.ts';
import { createServer } from './server.ts';
import { createStages, type Stages } from './stages.ts';

const QUERY_LIMIT = 30_000;

/**
 * Makes the check that an export can be restored. It does so in an empty database server of its own, which is
 * thrown away afterwards; with `withRestoredDatabase` the server stays for as long as that takes. Where the website's
 * tables are known, the export has to hold them all.
 */
export const createRestoreCheck =
  (sandboxLauncher: string) =>
  async (
    sqlPath: string,
    runtime: CopyDatabaseRuntime,
    signal: AbortSignal = new AbortController().signal,
    withRestoredDatabase?: (restored: RestoredDatabase) => Promise<void>,
    websiteTables?: readonly string[],
  ): Promise<string> => {
    const file = await standingAt(sqlPath);
    if (!file?.isFile() || file.nlink !== 1 || !file.size)
      throw new CopyDatabaseError({ stage: 'input' });
    if (websiteTables) await demandLastLine(sqlPath);

    const stages = createStages(signal);
    const keeper = await startKeeper('/tmp/trellane-db-');
    try {
      const server = createServer(keeper, runtime, sandboxLauncher);
      stages.enter('initialize');
      await server.initialize(stages);
      stages.enter('start');
      await server.open(stages);

      const database = `restore_${randomUUID().replaceAll('-', '')}`;
      const run = (input: string | AsyncIterable<Uint8Array>) =>
        server.run(input, stages.signal, database);
      stages.enter('create');
      await server.run(`CREATE DATABASE ${database}`, stages.signal);
      stages.enter('import');
      await run(importable(piecesOf(sqlPath, stages)));
      stages.enter('tables');
      const tables = namesIn(await run(LIST_OF_TABLES));
      if (!tables.length) throw new Error('The restored database contains no website tables.');
      if (websiteTables) demandTables(tables, websiteTables);
      stages.enter('check');
      const counts = await run(
        tables.map((table) => `SELECT COUNT(*) FROM \`${table.replaceAll('`', '``')}\``).join(';'),
      );
      if (!/^\s*(\d+\s+)*$/.test(counts) || counts.trim().split(/\s+/).length !== tables.length)
        throw new Error('The restored website tables could not be queried.');

      stages.withoutLimit();
      const query = (statement: string) =>
        withTimeLimit(QUERY_LIMIT, stages.signal, (ending) =>
          server.run(statement, ending, database),
        );
      await withRestoredDatabase?.({
        database,
        socket: server.socket,
        root: keeper.folder,
        query,
      });
      return `Isolated MySQL restore passed; ${tables.length} tables readable; TCP and file import/export disabled.`;
    } catch (error) {
      throw stages.failure(error);
    } finally {
      stages.end();
      await keeper.end();
    }
  };

/** As the client takes them, so that even a large export is given up only when nothing moves any more. */
async function* piecesOf(file: string, { hasProgressed }: Stages): AsyncGenerator<Uint8Array> {
  for await (const piece of createReadStream(file)) {
    hasProgressed();
    yield piece;
  }
}

/** In hexadecimal, for a name may hold everything. */
const LIST_OF_TABLES =
  'SELECT HEX(TABLE_NAME) FROM information_schema.tables WHERE table_schema=DATABASE()';

function namesIn(output: string): string[] {
  const names = output.split('\n').filter(Boolean);
  if (!names.every((name) => /^(?:[0-9A-F]{2})+$/.test(name)))
    throw new Error('The restored table inventory was unreadable.');
  return names.map((name) => Buffer.from(name, 'hex').toString('utf8'));
}
