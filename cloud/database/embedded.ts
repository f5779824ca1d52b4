import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  realpathSync,
  rmdirSync,
  rmSync,
} from 'node:fs';
import { join } from 'node:path';
import { PGlite, type PGliteOptions, types } from '@electric-sql/pglite';
import { NodeFS } from '@electric-sql/pglite/nodefs';
import type { PostgresPool, PostgresPoolClient } from 'kysely';
import { moveSync } from '../../shared/move.ts';

/**
 * Opens the embedded database in a folder, or in memory without one; a template is a database that was
 * dumped before. Its values have the types that the pool of a server gives.
 */
export async function openEmbedded(folder?: string, template?: Blob): Promise<PGlite> {
  if (!folder) return start({ startParams: PASSING, ...(template && { loadDataDir: template }) });
  // What the embedded database says of a folder that is closed to it is no reason, or a wrong one.
  accessSync(folder, constants.R_OK | constants.W_OK);
  const place = realpathSync(folder);
  if (!existsSync(join(place, 'PG_VERSION'))) await makeDatabase(place);
  return start({ fs: new LastingFolder(place), startParams: LASTING });
}

/**
 * Makes it beside its folder, where it takes its place once it is complete. A folder that holds anything may have what is
 * left of somebody’s data.
 */
async function makeDatabase(folder: string) {
  if (readdirSync(folder).length) throw new Error('PG_VERSION is missing');
  const unfinished = `${folder}-unfinished`;
  rmSync(unfinished, { recursive: true, force: true });
  // The database leaves its files open to everybody.
  mkdirSync(unfinished, { mode: 0o700 });
  const database = await start({ fs: new NodeFS(unfinished), startParams: PASSING });
  await database.close();
  // Windows moves nothing onto a folder.
  rmdirSync(folder);
  moveSync(unfinished, folder);
}

async function start(files: PGliteOptions): Promise<PGlite> {
  let reason = '';
  let isOpen = false;
  const options: PGliteOptions = {
    ...files,
    parsers: {
      [types.INT8]: Number,
      [types.DATE]: (text: string) => text,
      [types.BYTEA]: (text: string) => Buffer.from(text.slice(2), 'hex'),
    },
    onStderr(line) {
      if (!isOpen) reason ||= /(?:FATAL|PANIC): +(.+)/.exec(line)?.[1] ?? '';
      return false;
    },
  };
  try {
    return await PGlite.create(options);
  } catch (error) {
    // What its file system throws is no error, and has no message.
    if (!(error instanceof Error)) reason ||= 'its files can’t be read or written';
    throw reason ? new Error(reason, { cause: error }) : error;
  } finally {
    isOpen = true;
  }
}

/** As it comes, the embedded database tells nobody when its files have to be on the disk. */
const LASTING = [
  ...PGlite.defaultStartParams.filter((parameter) => parameter !== '-F'),
  ...['-c', 'wal_sync_method=fsync'],
  // Files of the log that it would otherwise keep for the next time that so much is written.
  ...['-c', 'max_wal_size=128MB'],
];

/** As it comes, it fills 128 MB with zeros at each start, which takes longer than all the rest of it. */
const PASSING = [...PGlite.defaultStartParams, '-c', 'shared_buffers=8MB'];

/** A folder in which a transaction that has been answered outlasts a power cut. */
class LastingFolder extends NodeFS {
  override async init(...[database, options]: Parameters<NodeFS['init']>) {
    const { emscriptenOpts } = await super.init(database, options);
    const preRun: typeof emscriptenOpts.preRun = [
      ...(emscriptenOpts.preRun ?? []),
      ({ NODEFS }) => {
        const { stream_ops, realPath } = NODEFS as unknown as NodeFiles;
        stream_ops.fsync = ({ nfd, node }) => {
          if (nfd !== undefined) fsyncSync(nfd);
          else if (process.platform !== 'win32') syncNames(realPath(node));
          return 0;
        };
      },
    ];
    return { emscriptenOpts: { ...emscriptenOpts, preRun } };
  }
}

/** What the database's file system knows of a file that is open, and of a folder. */
interface NodeFiles {
  stream_ops: { fsync?: (stream: { nfd?: number; node: unknown }) => number };
  realPath(node: unknown): string;
}

function syncNames(path: string) {
  const folder = openSync(path, 'r');
  fsyncSync(folder);
  closeSync(folder);
}

/** The embedded database in the form of a pool of one connection, which its users take in turn. Each is prepared for. */
export function embeddedPool(database: PGlite, prepare = async () => {}): PostgresPool {
  let last: Promise<void> = Promise.resolve();

  const query = async (text: string, values: readonly unknown[]) => {
    const result = values.length
      ? await database.query(text, [...values])
      : (await database.exec(text)).at(-1);
    return { ...result, rowCount: result?.affectedRows ?? 0 };
  };

  return {
    async connect() {
      const before = last;
      let release = () => {};
      last = new Promise((resolve) => {
        release = resolve;
      });
      await before;
      try {
        await prepare();
      } catch (error) {
        release();
        throw error;
      }
      return { query, release } as unknown as PostgresPoolClient;
    },
    end: () => database.close(),
  };
}
