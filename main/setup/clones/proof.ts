import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { localRoute } from '../../../shared/cloud/index.ts';
import { unknownFailure, userErrorMessage } from '../../../shared/errors/index.ts';
import { modesOf } from '../../../shared/file-modes.ts';
import { folded, sameNames } from '../../../shared/same-names.ts';
import { standingAt } from '../../base/files/index.ts';
import type { SiteCopyNative } from '../../copies/jobs/index.ts';
import {
  type CopyJobStatus,
  type CopySnapshotSource,
  databaseRestoreRecovery,
  type SiteCopyReceipt,
} from '../../copies/jobs/index.ts';
import { stagedTree } from './folders.ts';
import { compareInventory, digestOf, examplesOf, type Listed } from './inventory.ts';
import type { CloneRecord } from './record.ts';
import { type CloneSource, isOf } from './source.ts';
import { listedDatabaseSum, listedLinks, listedTables, missingList } from './source-lists.ts';
import { type CloneStore, destinationOf, type LiveClone } from './store.ts';

const GIB = 1024 ** 3;
const LOOK_EVERY = 400;

/** Why a download was not taken for a copy of the website. */
class Unproven extends Error {
  readonly details: Record<string, unknown> | undefined;

  constructor(reason: string, details?: Record<string, unknown>) {
    super(reason);
    this.details = details;
  }
}

/** The app's own side of a clone: nothing counts as copied on an agent's word. */
export class CloneProof {
  readonly #store: CloneStore;
  readonly #native: SiteCopyNative;

  constructor(store: CloneStore, native: SiteCopyNative) {
    this.#store = store;
    this.#native = native;
  }

  /** Compares the download with the server's list, copies it, and proves the copy and its backup. Never fails. */
  async verify(record: CloneRecord, source: CloneSource): Promise<void> {
    const isCurrent = this.#store.watch();
    const { lifetime } = this.#store;
    try {
      const { receipt, details } = await this.#prove(record, lifetime);
      if (!isCurrent()) return;
      const passed = await this.#store.change(record, (now) => {
        now.checkpoints['recovery-verified'] = new Date().toISOString();
        now.verification = { state: 'passed', attempt: now.verification.attempt, details };
      });
      if (!passed) return;
      const live = this.#store.live(record.key);
      live.receipt = Promise.resolve(receipt);
      await this.#clearDownload(record);
      if (localRoute(source.workflow.mode)) await this.#showVerified(record, receipt, isCurrent);
    } catch (error) {
      await this.#discardUnproven(record);
      if (!isCurrent()) return;
      const { message: reason, details } =
        error instanceof Unproven ? error : new Unproven('recovery-failed');
      await this.#store
        .change(record, (now) => {
          const { attempt } = now.verification;
          now.verification = { state: 'failed', attempt, reason, ...(details && { details }) };
          if (reason === 'disk-space' || reason === 'local-database-tool') now.blocker = reason;
        })
        .catch(() => {});
    }
  }

  /**
   * Finds out how a verification ended that an earlier run of the app has left. A saved copy that could not be read the
   * last time is looked at again when everything is: it may be sound, and nothing need be downloaded anew.
   */
  async reconcile(record: CloneRecord, live: LiveClone, fresh = false): Promise<void> {
    const { state, attempt, reason } = record.verification;
    const isLeft = state === 'running' && !live.verifying;
    const isDoubted = fresh && state === 'failed' && reason === 'receipt-invalid';
    if (!isLeft && !isDoubted) return;
    const { job, receipt } = await this.#inspect(record);
    if (receipt) {
      const details = { ...record.verification.details, ...receiptDetails(receipt) };
      record.verification = { state: 'passed', attempt, details };
      record.checkpoints['recovery-verified'] ??= new Date().toISOString();
      live.receipt = Promise.resolve(receipt);
    } else if (isLeft) {
      if (job) await this.#discardUnproven(record);
      record.verification = {
        state: 'failed',
        attempt,
        ...(job?.failure
          ? { reason: 'recovery-failed', details: restoreDetails(job.failure) }
          : { reason: 'interrupted' }),
      };
    }
    await this.#store.save(record);
  }

  /**
   * Whether the saved copy is sound now. Where the route begins with it, it is also shown as a website; one that can't be
   * holds nobody up, as the copy is there.
   */
  async isReady(record: CloneRecord, source: CloneSource, live: LiveClone): Promise<boolean> {
    if (record.verification.state !== 'passed') return false;
    const isCurrent = this.#store.watch();
    live.receipt ??= this.#inspect(record).then(({ receipt }) => receipt);
    const receipt = await live.receipt;
    if (!isCurrent()) return false;
    if (!receipt) {
      const { attempt } = record.verification;
      const details = live.doubt && { doubt: live.doubt };
      record.verification = {
        state: 'failed',
        attempt,
        reason: 'receipt-invalid',
        ...(details && { details }),
      };
      // The download went when the copy was proven, so it begins anew.
      const { 'source-verified': measured } = record.checkpoints;
      record.checkpoints = measured ? { 'source-verified': measured } : {};
      delete live.receipt;
      await this.#store.save(record);
      return false;
    }
    if (!localRoute(source.workflow.mode)) return true;
    const { preview } = live;
    if (preview?.state === 'ready' && !preview.running?.alive()) preview.state = 'failed';
    if (!preview) await this.#show(record, receipt);
    return live.preview !== undefined && live.preview.state !== 'starting';
  }

  /** The download stays, and the next check makes another copy of it. */
  async #discardUnproven(record: CloneRecord) {
    await this.#store.options.jobs.remove(this.#store.scope(record)).catch(() => {});
  }

  /** The proven copy takes the place of what was downloaded for it. */
  async #clearDownload(record: CloneRecord) {
    const { website, database, transfer } = destinationOf(this.#store.staging(record));
    for (const path of [website, database, transfer])
      await rm(path, { recursive: true, force: true }).catch(() => {});
    delete this.#store.live(record.key).walk;
  }

  async #inspect(record: CloneRecord) {
    const nothing = { job: undefined, receipt: undefined };
    const live = this.#store.live(record.key);
    delete live.doubt;
    const found = await this.#store.options.jobs
      .inspect(this.#store.scope(record))
      .catch((error) => {
        const reason = userErrorMessage(error);
        if (reason !== unknownFailure) live.doubt = reason;
        return nothing;
      });
    // The app may have ended between the proof and this.
    if (found.receipt) await this.#clearDownload(record);
    return found;
  }

  async #prove(record: CloneRecord, signal: AbortSignal) {
    const { jobs, space } = this.#store.options;
    const staging = this.#store.staging(record);
    const { website, database, inventory } = destinationOf(staging);
    const tree = await stagedTree(website, signal);
    const dump = await standingAt(database);
    if (!tree.files.length) throw new Unproven('files-missing');
    if (!dump?.isFile() || dump.nlink > 1 || !dump.size) throw new Unproven('database-missing');
    if (!(await standingAt(inventory))) throw new Unproven('inventory-missing');
    const missingListed = await missingList(staging);
    if (missingListed) throw new Unproven(missingListed);
    const compared = await compareInventory(inventory, website, tree, signal).catch((error) => {
      signal.throwIfAborted();
      throw error.message === 'inventory-invalid' ? new Unproven(error.message) : error;
    });
    const { totals, examples, listed, hashed } = compared;
    // Many disks keep one of them only, and no download could bring the other.
    const same = firstSameNames([...listed.keys()]);
    if (same) throw new Unproven('same-names', { doubt: sameNames(...same) });
    const links = await listedLinks(staging, tree);
    if (!links) throw new Unproven('inventory-invalid');
    const { leftOut, missing, places, folder } = links;
    totals.missing += missing.length;
    examples.missing.push(...examplesOf(missing));
    const databaseSum = await listedDatabaseSum(staging);
    if (databaseSum && (await digestOf(database, signal)) !== databaseSum) {
      totals.different++;
      examples.different.unshift(basename(database));
    }
    if (totals.missing || totals.different || totals.extra)
      throw new Unproven('files-differ', { totals, examples });
    const bytes = tree.bytes + dump.size;
    const requiredBytes = bytes * 3 + GIB;
    if ((await space.make(requiredBytes, bytes)) < requiredBytes)
      throw new Unproven('disk-space', { requiredBytes });
    const runtime = await this.#runtime(signal);

    for (let attempt = 1; attempt < record.verification.attempt; attempt++)
      await jobs.discardUnfinished(this.#store.scope(record, attempt)).catch(() => {});
    const scope = this.#store.scope(record);
    const tables = await listedTables(staging);
    let changed: string | undefined;
    let fault = unknownFailure;
    const files = async function* () {
      for (const { path } of tree.files) {
        const onChange = () => {
          changed ??= path;
        };
        yield { path, bytes: checkedFile(join(website, path), listed.get(path), onChange) };
      }
    };
    await jobs.start({
      scope,
      openSnapshot: async (): Promise<CopySnapshotSource> => ({
        snapshotId: `${record.operationId}:${record.verification.attempt}`,
        revision: scope.sourceRevision,
        // Its file was made for what the server has sent. Some disks know only when it was written.
        capturedAt: new Date(dump.birthtimeMs || dump.mtimeMs).toISOString(),
        expectedFiles: tree.files.length,
        expectedBytes: bytes,
        directories: inOrder(tree.directories.map(({ path }) => path)),
        files: files(),
        notes: {
          links: leftOut,
          places,
          folder,
          modes: { files: modesOf(tree.files), folders: modesOf(tree.directories) },
        },
        database: () => createReadStream(database),
        tables,
        currentRevision: async () => {
          const now = await this.#store.lastingSource(record);
          const isSame = isOf(record, now) && !now.problem;
          return isSame ? scope.sourceRevision : 'changed';
        },
        close() {},
      }),
      preflight: async () => {},
      onFailure(error) {
        fault = userErrorMessage(error);
      },
      verifyDatabase: (path, own, wanted) =>
        this.#native.verifyDatabase(path, runtime, own, undefined, wanted),
    });
    let { job, receipt } = await jobs.inspect(scope);
    const live = this.#store.live(record.key);
    while (job?.state === 'running') {
      live.checked = shareOf(job);
      await pause(LOOK_EVERY, undefined, { signal });
      ({ job, receipt } = await jobs.inspect(scope));
    }
    if (!receipt && changed !== undefined)
      throw new Unproven('files-differ', {
        totals: { missing: 0, different: 1, extra: 0 },
        examples: { missing: [], different: examplesOf([changed]), extra: [] },
        changedDuringVerification: true,
      });
    if (job?.state === 'cancelled') throw new Unproven('interrupted');
    if (!receipt)
      throw new Unproven(
        'recovery-failed',
        job?.failure
          ? restoreDetails(job.failure)
          : fault === unknownFailure
            ? undefined
            : { doubt: fault },
      );
    const details = {
      ...receiptDetails(receipt),
      contentsHashedAgainstServer: hashed,
      linksNotCopied: leftOut.length,
      otherEntriesNotCopied: tree.other,
    };
    return { receipt, details };
  }

  async #runtime(signal: AbortSignal) {
    const known = this.#store.runtime ?? (await this.#native.runtime());
    if (known) return known;
    const root = join(this.#store.options.root, 'tools');
    try {
      this.#store.runtime = await this.#native.prepareRuntime({ root, signal });
      return this.#store.runtime;
    } catch {
      signal.throwIfAborted();
      throw new Unproven('local-database-tool');
    }
  }

  async #showVerified(record: CloneRecord, receipt: SiteCopyReceipt, isCurrent: () => boolean) {
    await this.#store.inTurn(record.key, async () => {
      if (!isCurrent()) return;
      const source = await this.#store.source(record).catch(() => undefined);
      if (source && !source.problem && isOf(record, source)) await this.#show(record, receipt);
    });
  }

  /** Serves the copy on this computer. Nothing happens without the programs that it takes. */
  async #show(record: CloneRecord, receipt: SiteCopyReceipt) {
    const live = this.#store.live(record.key);
    if (live.preview && live.preview.state !== 'failed') return;
    const { lifetime } = this.#store;
    const runtime = this.#store.runtime ?? (await this.#native.runtime());
    const php = await this.#native.php();
    if (!runtime || !php || lifetime.aborted) return;
    const ending = new AbortController();
    const { signal } = ending;
    lifetime.addEventListener('abort', () => ending.abort(), { once: true });
    const preview: NonNullable<LiveClone['preview']> = {
      ending,
      state: 'starting',
      settled: Promise.resolve(),
    };
    live.preview = preview;
    preview.settled = this.#native.startPreview({ receipt, runtime, php, signal }).then(
      async (running) => {
        if (signal.aborted) return running.stop();
        preview.running = running;
        preview.state = 'ready';
        void this.#store
          .change(record, (now) => {
            now.checkpoints['local-ready'] = new Date().toISOString();
          })
          .catch(() => {});
      },
      () => {
        preview.state = 'failed';
      },
    );
  }
}

function firstSameNames(paths: readonly string[]): [string, string] | undefined {
  const known = new Map<string, string>();
  for (const path of paths) {
    const other = known.get(folded(path));
    if (other !== undefined) return [other, path];
    known.set(folded(path), path);
  }
}

/** The download was compared, is copied and then checked, which takes most of the time. */
function shareOf({ bytesCopied, expectedBytes, checked }: CopyJobStatus): number {
  const copied = checked === undefined ? bytesCopied / (expectedBytes || 1) : 1;
  return 0.1 + 0.2 * copied + 0.7 * (checked ?? 0);
}

const restoreDetails = (restoreFailure: Parameters<typeof databaseRestoreRecovery>[0]) => ({
  restoreFailure,
  recovery: databaseRestoreRecovery(restoreFailure),
});

const receiptDetails = (receipt: SiteCopyReceipt) => ({
  files: receipt.files.length,
  fileBytes: receipt.files.reduce((sum, { bytes }) => sum + bytes, 0),
  databaseBytes: receipt.database.bytes,
  databaseRestore: receipt.databaseVerification,
  backupRestore: receipt.backupVerification,
});

async function* inOrder<Item>(items: readonly Item[]) {
  yield* items;
}

/** A downloaded file, compared with the server's list once more while it is copied. */
async function* checkedFile(file: string, listed: Listed | undefined, onChange: () => void) {
  const hash = createHash('sha256');
  let bytes = 0;
  for await (const chunk of createReadStream(file) as AsyncIterable<Buffer>) {
    hash.update(chunk);
    bytes += chunk.length;
    yield chunk;
  }
  const digest = hash.digest('hex');
  if (bytes === listed?.bytes && (listed.sha256 ?? digest) === digest) return;
  onChange();
  throw new Error('A staged file changed after it was compared.');
}
