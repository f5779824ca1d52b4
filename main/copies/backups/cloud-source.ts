/*
 * Fetches the files, folders and database of a website through a transport and compares them with
 * the manifest of the export. The opener begins the export, waits until it is complete and returns
 * a snapshot whose parts are generators, so contents are requested only as the consumer reads.
 * `inventory` yields pages of entries and `contents` turns them into files, while a former copy
 * can stand in for either. Some digests can be checked only after the data was yielded, so a
 * consumer must read to the end before it relies on what it got.
 */
import { createHash } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { z } from 'zod';
import {
  COPY_CHUNK,
  COPY_PAGE,
  type CopyAction,
  type CopyExport,
  type CopyFile,
  type CopyManifest,
  type CopySource,
  copyBatch,
  copyChunk,
  copyExport,
  copyFilePage,
  copyFolderPage,
} from '../../../shared/cloud/index.ts';
import { parseKnown } from '../../../shared/known-fields.ts';
import type { CopyOrder, CopySnapshotSource, SiteCopyReceipt } from '../jobs/index.ts';
import { type FormerCopy, formerCopy } from './former-copy.ts';

interface CloudSourceOptions {
  transport: {
    rpc(request: CopyAction, signal: AbortSignal): Promise<unknown>;
    /** The website's source as it is now. */
    current(signal: AbortSignal): Promise<CopySource>;
  };
  source: CopySource;
  operationId: string;
  /** Goes on with an export that was interrupted. */
  resume: boolean;
  /** The newest proven copy of the same website on this computer. */
  former?: () => Promise<SiteCopyReceipt | undefined>;
  onExport?: (progress: ExportProgress) => void;
  /** Milliseconds between two looks at an export that still runs. */
  pollInterval?: number;
}

export type ExportProgress = Omit<CopyExport, 'identity' | 'snapshot' | 'error'>;

/**
 * One hour in milliseconds, counted from the first look in `finished`.
 */
const EXPORT_LIMIT = 60 * 60_000;

const notVerified = () =>
  new Error('The website copy could not be verified. Your existing copies were preserved.');

/**
 * As an assertion it also narrows types, so `entry` is known to exist after its check in
 * `contents`.
 */
function demand(condition: boolean): asserts condition {
  if (!condition) throw notVerified();
}

/** Pulls a website out of an export of the cloud service. No count, size or content is taken on trust. */
export function cloudCopySource(options: CloudSourceOptions): CopyOrder['openSnapshot'] {
  const { transport, source, operationId, onExport, pollInterval = 2000 } = options;
  const revision = `${source.binding}:${operationId}`;

  async function ask<Answer>(schema: z.ZodType<Answer>, request: CopyAction, signal: AbortSignal) {
    return parseKnown(schema, await transport.rpc(request, signal));
  }

  async function status(signal: AbortSignal): Promise<CopyExport> {
    const known = await ask(copyExport, { action: 'status' }, signal);
    const { jobId, binding } = known.identity;
    // Checked at each look, so the status of another export or binding can never pass for this
    // one.
    demand(jobId === operationId && binding === source.binding);
    return known;
  }

  async function finished(signal: AbortSignal): Promise<CopyManifest> {
    const deadline = Date.now() + EXPORT_LIMIT;
    for (;;) {
      const { identity: _, snapshot, error, ...progress } = await status(signal);
      // The service knows best why it could not read the website.
      if (progress.state === 'interrupted' && error) throw new Error(error);
      if (progress.state === 'complete' && snapshot) return snapshot;
      // Reached with a final state only if 'complete' brought no snapshot or 'interrupted' no
      // error; both end the copy. Any other state waits for the next look.
      demand(progress.state !== 'complete' && progress.state !== 'interrupted');
      // Comes after the look at the state, so an export found complete is accepted even when the
      // hour has just passed.
      demand(Date.now() < deadline);
      try {
        onExport?.(progress);
      } catch {
        // Whoever shows the progress must not end the copy.
      }
      // Rejects as soon as the signal aborts, so a cancelled copy does not sit out the interval.
      await pause(pollInterval, undefined, { signal });
    }
  }

  async function* directories(manifest: CopyManifest, former: FormerCopy, signal: AbortSignal) {
    const same = former.folders(manifest);
    if (same) return yield* same;
    const { directories, directoryPages, directoryDigest } = manifest;
    const hash = createHash('sha256');
    let count = 0;
    for (let page = 0; page < directoryPages; page++) {
      const paths = await ask(copyFolderPage, { action: 'directory-page', page }, signal);
      // Every page except the last must be full. If a page held 2, then 5 folders would have to
      // come as 2, 2 and 1.
      demand(paths.length === Math.min(COPY_PAGE, directories - count));
      count += paths.length;
      for (const path of paths) {
        hash.update(`${JSON.stringify(path)}\n`);
        yield path;
      }
    }
    // The digest covers all paths, so it is known only after they were yielded. A wrong path thus
    // surfaces as an error at the end of the iteration.
    demand(count === directories && hash.digest('hex') === directoryDigest);
  }

  async function* files(manifest: CopyManifest, former: FormerCopy, signal: AbortSignal) {
    let page = 0;
    // `page` counts along with the inventory, because the service finds a file by its page and its
    // index there.
    for await (const entries of inventory(manifest, former, signal))
      yield* contents(page++, entries, former, signal);
  }

  async function* inventory(manifest: CopyManifest, former: FormerCopy, signal: AbortSignal) {
    const same = former.files(manifest);
    // Cuts the former list by the same `COPY_PAGE` as the service, so that page and index still
    // point to the right file when something must be fetched.
    for (let start = 0; same && start < same.length; start += COPY_PAGE)
      yield same.slice(start, start + COPY_PAGE);
    if (same) return;
    const hash = createHash('sha256');
    let [count, bytes] = [0, 0];
    for (let page = 0; page < manifest.pages; page++) {
      signal.throwIfAborted();
      const entries = await ask(copyFilePage, { action: 'page', page }, signal);
      demand(entries.length === Math.min(COPY_PAGE, manifest.files - count));
      for (const entry of entries) {
        // `JSON.stringify` follows the order of the keys, so `inOrder` fixes it; another order
        // would give another digest for the same entry.
        hash.update(`${JSON.stringify(inOrder(entry))}\n`);
        bytes += entry.bytes;
      }
      count += entries.length;
      // Stops at the first page that exceeds the announced size, before its entries are handed on.
      demand(bytes <= manifest.fileBytes);
      yield entries;
    }
    demand(count === manifest.files && bytes === manifest.fileBytes);
    demand(hash.digest('hex') === manifest.fileDigest);
  }

  async function* contents(
    page: number,
    entries: readonly CopyFile[],
    former: FormerCopy,
    signal: AbortSignal,
  ): CopySnapshotSource['files'] {
    const inChunks = (entry: CopyFile, index: number) =>
      chunks(entry, { page, index, database: false }, signal);
    // The loop has no step of its own because each branch moves `index`: by one for a former or
    // chunked file, by the number of items for a batch.
    for (let index = 0; index < entries.length; ) {
      const next = entries[index];
      const place = next && former.placeOf(next);
      if (place) {
        // `bytes` is a generator that has not started, so nothing is requested unless the consumer
        // reads it instead of using `former`.
        yield {
          path: next.path,
          bytes: inChunks(next, index),
          sha256: next.sha256,
          former: { ...next, place },
        };
        index++;
        continue;
      }
      const batch = await ask(copyBatch, { action: 'batch', page, index }, signal);
      const { items } = batch;
      // Starting at index 3 with two items, `next` must be 5, and it may not go beyond the page.
      demand(batch.next === index + items.length && batch.next <= entries.length);
      // An empty batch means that the next file comes in chunks. That is accepted only above
      // `COPY_CHUNK`, so a small file cannot be left out this way.
      if (!items.length) {
        const entry = entries[index];
        demand(entry !== undefined && entry.bytes > COPY_CHUNK);
        yield { path: entry.path, bytes: inChunks(entry, index), sha256: entry.sha256 };
        index++;
        continue;
      }
      let together = 0;
      for (const item of items) {
        const entry = entries[index];
        demand(entry !== undefined && item.index === index);
        together += entry.bytes;
        // The limit holds for the files of a batch together, and by their announced sizes, before
        // the item is decoded.
        demand(together <= COPY_CHUNK);
        const data = decoded(item.data);
        // Unlike in `chunks`, the whole file is at hand, so it is proven before it is yielded.
        demand(data.length === entry.bytes && digestOf(data) === entry.sha256);
        yield { path: entry.path, bytes: data, sha256: entry.sha256 };
        index++;
      }
    }
  }

  async function* chunks(
    { bytes, sha256 }: Omit<CopyFile, 'path'>,
    place: { page: number; index: number; database: boolean },
    signal: AbortSignal,
  ) {
    const hash = createHash('sha256');
    let offset = 0;
    // An empty file asks for nothing, and only its digest is compared.
    while (offset < bytes) {
      signal.throwIfAborted();
      const chunk = await ask(copyChunk, { action: 'chunk', ...place, offset }, signal);
      const data = decoded(chunk.bytes);
      demand(chunk.offset === offset && chunk.total === bytes);
      // An empty chunk would leave `offset` where it is and the loop without an end. The upper
      // bound keeps the last chunk from exceeding the announced size.
      demand(data.length > 0 && data.length <= Math.min(COPY_CHUNK, bytes - offset));
      hash.update(data);
      offset += data.length;
      yield data;
    }
    demand(hash.digest('hex') === sha256);
  }

  return async (previousSnapshotId, _jobId, signal): Promise<CopySnapshotSource> => {
    // Without a previous snapshot the check passes; a different one cannot be continued by this
    // operation.
    demand((previousSnapshotId ?? operationId) === operationId);
    try {
      await transport.rpc({ action: 'begin', resume: options.resume }, signal);
    } catch {
      // A cancelled request must end here and not be taken for a lost answer.
      signal.throwIfAborted();
      // The answer may have been lost on the way: the service then knows the export.
      await status(signal);
    }
    const manifest = await finished(signal);
    demand(manifest.jobId === operationId && manifest.binding === source.binding);
    // The page count steers the loop in `inventory`, so it has to follow from the number of files:
    // at 100 a page, 250 files need 3 pages and none need 0.
    demand(manifest.pages === Math.ceil(manifest.files / COPY_PAGE));
    demand(manifest.directoryPages === Math.ceil(manifest.directories / COPY_PAGE));
    const former = formerCopy(await options.former?.());
    return {
      snapshotId: operationId,
      revision,
      capturedAt: manifest.capturedAt,
      expectedFiles: manifest.files,
      expectedBytes: manifest.fileBytes + manifest.database.bytes,
      directories: directories(manifest, former, signal),
      notes: manifest,
      tables: manifest.tables,
      files: files(manifest, former, signal),
      databaseSha256: manifest.database.sha256,
      // Each call starts a new read from offset 0, whereas `files` and `directories` are single
      // generators that can be read once.
      database: () => chunks(manifest.database, { page: 0, index: 0, database: true }, signal),
      async currentRevision(signal) {
        const now = await transport.current(signal);
        for (const name of ['sourceId', 'binding', 'environment', 'url'] as const)
          demand(now[name] === source[name]);
        const { state, snapshot } = await status(signal);
        // The export must still show the very manifest that the contents were checked against.
        demand(state === 'complete' && JSON.stringify(snapshot) === JSON.stringify(manifest));
        return revision;
      },
      close() {},
    };
  };
}

const inOrder = ({ path, bytes, sha256 }: CopyFile): CopyFile => ({ path, bytes, sha256 });
const digestOf = (data: Uint8Array) => createHash('sha256').update(data).digest('hex');

function decoded(base64: string): Buffer {
  const data = Buffer.from(base64, 'base64');
  // Node's decoder skips invalid characters and accepts missing padding, so only encoding again
  // shows whether the text was proper base64.
  demand(data.toString('base64') === base64);
  return data;
}
