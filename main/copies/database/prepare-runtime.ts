/*
 * Gets the database programs into a folder of the app and answers their paths. A release that is
 * already installed is only checked again; otherwise its archive is downloaded, measured, listed,
 * unpacked and checked in a working folder, and moved into place as the last step. So nothing
 * stands under the release's name before it has passed. Calls for the same folder share one run
 * while it lasts.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { lstat, mkdir, mkdtemp, open, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { standingAt } from '../../base/files/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import type { CopyDatabaseRuntime } from '../jobs/index.ts';
import { copyRuntimeTreeHash, refusal } from './tree-digest.ts';

const run = promisify(execFile);
const DOWNLOAD_LIMIT = 180_000;
const NO_PROGRAM =
  'This computer has no program that checks the database of a backup. Install Local, then try again.';

/** The database maker's own archive, as it was looked at when this version of the app was made. */
export interface CopyRuntimeRelease {
  /** Of the archive's one folder. */
  name: string;
  address: string;
  bytes: number;
  /**
   * In lowercase hex, as it is compared with the digest as text.
   */
  sha256: string;
  /** Of the unpacked folder, as `copyRuntimeTreeHash` makes it. */
  tree: string;
  /** Who must have signed the programs, in the system's own language for it. */
  requirement: string;
}

interface Preparation {
  root: string;
  signal: AbortSignal;
  onProgress?: (progress: { bytes: number; total: number }) => void;
}

/**
 * By resolved path, and only while a preparation runs. Whoever joins one gets its promise, so the
 * first caller's signal and progress function are the ones in use.
 */
const preparing = new Map<string, Promise<CopyDatabaseRuntime>>();

/** Fetches the programs that restore an export, once. Whatever isn't exactly the known release is refused. */
export const createRuntimePreparation =
  (release: CopyRuntimeRelease | undefined, codesign = '/usr/bin/codesign') =>
  ({ root, ...options }: Preparation): Promise<CopyDatabaseRuntime> => {
    const tools = resolve(root);
    const current = preparing.get(tools);
    if (current) return current;
    const next = release
      ? prepare({ root: tools, ...options }, release, codesign)
      : Promise.reject(new Error(NO_PROGRAM));
    // Set before anything is awaited, so that a second call right after this one finds it.
    preparing.set(tools, next);
    const forget = () => preparing.delete(tools);
    // Forgotten after a failure too, so that the next call tries anew. With both handlers given,
    // this side branch doesn't itself end in an unhandled rejection.
    next.then(forget, forget);
    return next;
  };

async function prepare(
  { root, signal, onProgress }: Preparation,
  release: CopyRuntimeRelease,
  codesign: string,
): Promise<CopyDatabaseRuntime> {
  // Used for a fresh folder and for an installed one alike. The hash comes first, then each
  // program's signature; `run` rejects when `codesign` ends with another status than 0. The `=`
  // says that the requirement follows as text and isn't a file's path.
  const qualified = async (folder: string) => {
    signal.throwIfAborted();
    if ((await copyRuntimeTreeHash(folder)) !== release.tree) throw refusal();
    for (const program of ['mysqld', 'mysql'])
      await run(
        codesign,
        ['--verify', '--strict', '-R', `=${release.requirement}`, join(folder, 'bin', program)],
        { signal },
      );
  };

  await mkdir(root, { recursive: true, mode: 0o700 });
  const tools = await lstat(root);
  // `mkdir` leaves the mode of an existing folder as it is, so it is looked at here. 0700 passes;
  // 0755 leaves 0055 and is refused. `lstat` doesn't follow a link, so a link to a folder is
  // refused as well.
  if (!tools.isDirectory() || tools.mode & 0o077) throw refusal();
  const installed = join(root, release.name);
  if (await standingAt(installed)) await qualified(installed);
  else {
    // Within the root, so that the final rename stays on one file system and moves the folder in a
    // single step.
    const work = await mkdtemp(join(root, '.prepare-'));
    try {
      const archive = join(work, 'runtime.tar.gz');
      await withTimeLimit(DOWNLOAD_LIMIT, signal, (ending) =>
        download(release, archive, ending, onProgress),
      );
      const unpacked = await unpack(archive, release.name, work, signal);
      await qualified(unpacked);
      signal.throwIfAborted();
      // Something may have come to stand there during the download; it is refused, not replaced.
      if (await standingAt(installed)) throw refusal();
      await rename(unpacked, installed);
    } finally {
      await rm(work, { recursive: true, force: true });
    }
  }
  return { server: join(installed, 'bin/mysqld'), client: join(installed, 'bin/mysql') };
}

async function download(
  { address, bytes: total, sha256 }: CopyRuntimeRelease,
  archive: string,
  signal: AbortSignal,
  onProgress: Preparation['onProgress'],
) {
  const answer = await fetch(address, { redirect: 'error', signal });
  if (!answer.ok || !answer.body) {
    await answer.body?.cancel();
    throw refusal();
  }
  const file = await open(archive, 'wx', 0o600);
  const hash = createHash('sha256');
  let bytes = 0;
  try {
    for await (const chunk of answer.body) {
      bytes += chunk.length;
      // Counted before writing, so the file never grows beyond the known size.
      if (bytes > total) throw refusal();
      hash.update(chunk);
      await file.writeFile(chunk);
      try {
        onProgress?.({ bytes, total });
      } catch {
        // It only watches.
      }
    }
  } finally {
    await file.close();
  }
  // The loop stops only what is too long; an answer that ended early is caught here.
  if (bytes !== total || hash.digest('hex') !== sha256) throw refusal();
}

/** Unpacks an archive that holds one folder and nothing beside it. */
async function unpack(archive: string, name: string, work: string, signal: AbortSignal) {
  const { stdout } = await run('/usr/bin/tar', ['-tzf', archive], {
    signal,
    maxBuffer: 4 * 1024 * 1024,
  });
  // With the name `database-1`, `database-1/bin/mysql` passes, while `database-10/x` and
  // `database-1/../x` don't. One bad path refuses the archive before anything is unpacked.
  const isInside = (path: string) =>
    (path === name || path.startsWith(`${name}/`)) &&
    !path.includes('\\') &&
    !path.split('/').includes('..');
  if (!stdout.split('\n').filter(Boolean).every(isInside)) throw refusal();
  const extracted = join(work, 'extracted');
  await mkdir(extracted, { mode: 0o700 });
  // `-p` keeps the modes as archived, whatever the umask, and the files belong to whoever runs the
  // app.
  const options = ['-xpzf', archive, '-C', extracted, '--no-same-owner'];
  await run('/usr/bin/tar', options, { signal });
  return join(extracted, name);
}
