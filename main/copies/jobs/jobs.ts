import { createHash, randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, readFile, realpath, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicFile, keyedQueue, standingAt } from '../../base/files/index.ts';
import {
  COPY_PHASES,
  type CopyJobStatus,
  type CopyOrder,
  type CopyScope,
  copyScope,
  type SiteCopyReceipt,
  sameScope,
  siteCopyReceipt,
} from './copy.ts';
import { lockJob } from './lock.ts';
import { removeFolder } from './proof.ts';
import { readCompletedSiteCopy, verifySiteCopyReceipt } from './receipt.ts';
import { CopyDatabaseError, databaseRestoreFailure } from './restore-failure.ts';
import { copySiteSnapshot, readInterruptedSiteCopy } from './snapshot-copy.ts';

const count = z.number().int().nonnegative();
const copyJobRecord = z.object({
  schema: z.literal(1),
  deviceId: z.string(),
  scope: copyScope,
  status: z.object({
    jobId: z.string().regex(/^[0-9a-f-]{36}$/),
    state: z.enum(['running', 'complete', 'interrupted', 'cancelled']),
    phase: z.enum([...COPY_PHASES, 'complete']),
    filesCopied: count,
    bytesCopied: count,
    expectedFiles: count.nullable(),
    expectedBytes: count.nullable(),
    failure: z.unknown().transform(databaseRestoreFailure).optional(),
  }),
  receipt: siteCopyReceipt.optional(),
});
type CopyJobRecord = z.infer<typeof copyJobRecord> & { status: CopyJobStatus };

export interface SiteCopyJobsOptions {
  /** A private folder that exists. */
  root: string;
  deviceId: string;
  /** How a website is brought back, for whoever finds a backup without the app. It lies beside each of them. */
  guide?: {
    text: string;
    /** The website's address, if that can be had now. */
    addressOf: (scope: CopyScope) => Promise<string | undefined>;
  };
}

export interface KnownCopy {
  scope: CopyScope;
  status: CopyJobStatus;
  /** As old as the copy is, and where its backup lies; absent for one that isn't whole. */
  capturedAt?: string;
  backupDirectory?: string;
  /** Of the website's files some could not be read. */
  lacksFiles?: boolean;
}

interface RunningCopy {
  record: CopyJobRecord;
  ending: AbortController;
  /** Resolves when the copy has ended and its record is saved. */
  ended: Promise<void>;
}

const CONTEXT_CHANGED = 'The signed-in copy context changed.';
const NEEDS_ATTENTION = 'The saved copy job needs attention.';
const REMOVED = '.removed';
const GUIDE = 'How to bring this website back.md';

/** The copies of websites on this computer, one for each scope. */
export class SiteCopyJobs {
  readonly #options: SiteCopyJobsOptions;
  readonly #running = new Map<string, RunningCopy>();
  /** What the records of ended copies say, while these stay as they are: each lists every file of its website. */
  readonly #read = new Map<string, { version: string; copy: KnownCopy }>();
  readonly #exclusive = keyedQueue();
  /** Tells a start that began before a stop from one of the person who is here now. */
  #generation = 0;

  constructor(options: SiteCopyJobsOptions) {
    this.#options = options;
  }

  /** Answers at once; the copy goes on in the background. An unfinished one goes on where it stopped. */
  async start(order: CopyOrder): Promise<CopyJobStatus> {
    const generation = this.#generation;
    const { root, key, scope } = await this.#location(order.scope);
    return this.#exclusive(key, async () => {
      this.#admit(generation);
      const known = await this.#load(root, key, scope);
      const running = this.#running.get(key);
      if (running) return structuredClone(running.record.status);
      if (known?.status.state === 'complete') {
        if (!known.receipt) throw new Error('The completed copy is missing its receipt.');
        await verifySiteCopyReceipt(known.receipt);
        return known.status;
      }
      const record: CopyJobRecord = {
        schema: 1,
        deviceId: this.#options.deviceId,
        scope,
        status: {
          jobId: known?.status.jobId ?? randomUUID(),
          state: 'running',
          phase: 'checking-access',
          filesCopied: 0,
          bytesCopied: 0,
          expectedFiles: null,
          expectedBytes: null,
        },
      };
      await save(root, key, record);
      this.#admit(generation);
      const ending = new AbortController();
      const copy = { record, ending, ended: Promise.resolve() };
      this.#running.set(key, copy);
      copy.ended = this.#run(root, key, copy, order);
      return structuredClone(record.status);
    });
  }

  /** Reads every byte of a complete copy again; while one runs, the answer costs nothing. */
  async inspect(requested: CopyScope): Promise<{ job?: CopyJobStatus; receipt?: SiteCopyReceipt }> {
    const { root, key, scope } = await this.#location(requested);
    return this.#exclusive(key, async () => {
      const record = await this.#load(root, key, scope);
      if (!record) return {};
      const running = this.#running.get(key);
      if (running) return { job: structuredClone(running.record.status) };
      if (record.status.state === 'running') {
        await reconcile(join(root, key), record);
        await save(root, key, record);
      }
      const { status, receipt } = record;
      if (status.state !== 'complete') return { job: status };
      if (!receipt || !sameScope(receipt.scope, scope))
        throw new Error('The saved receipt does not match this source.');
      await verifySiteCopyReceipt(receipt);
      return { job: status, receipt };
    });
  }

  async status(scope: CopyScope): Promise<CopyJobStatus | undefined> {
    return (await this.inspect(scope)).job;
  }

  /** Ends the running copy of the scope, and waits for its end. What has arrived stays. */
  async stopOperation(scope: CopyScope): Promise<void> {
    const { key } = await this.#location(scope);
    // Outside the queue, in which the copy saves its end.
    const running = this.#running.get(key);
    running?.ending.abort();
    await running?.ended;
  }

  async cancel(scope: CopyScope): Promise<CopyJobStatus | undefined> {
    await this.stopOperation(scope);
    return this.status(scope);
  }

  /** Removes a copy that is neither running nor complete, and tells whether there was one. */
  async discardUnfinished(requested: CopyScope): Promise<boolean> {
    const { root, key, scope } = await this.#location(requested);
    return this.#exclusive(key, async () => {
      const record = await this.#load(root, key, scope);
      if (this.#running.has(key) || !record || record.status.state === 'complete') return false;
      const folder = await standingAt(join(root, key));
      if (folder && !folder.isDirectory()) throw new Error(NEEDS_ATTENTION);
      const names = folder ? await readdir(join(root, key)) : [];
      if (names.some((name) => /^(working|backup)-/.test(name))) return false;
      await remove(root, key, record.status.jobId);
      return true;
    });
  }

  /** Every copy of this computer that doesn't run, the oldest first. Nothing of them is read again. */
  async ended(): Promise<KnownCopy[]> {
    if (!(await standingAt(this.#options.root))) return [];
    const root = await this.#folder();
    const names = await readdir(root);
    for (const name of names)
      if (name.endsWith(REMOVED)) await finishRemoval(root, name.slice(0, 64)).catch(() => {});
    const found: (KnownCopy & { at: number })[] = [];
    for (const name of names.filter((entry) => /^[0-9a-f]{64}\.json$/.test(entry))) {
      const key = name.slice(0, 64);
      if (this.#running.has(key)) continue;
      const record = await standingAt(join(root, name));
      const copy = record && (await this.#endedCopy(root, key, `${record.mtimeMs} ${record.size}`));
      if (copy) found.push({ ...copy, at: record.mtimeMs });
    }
    return found.sort((one, other) => one.at - other.at).map(({ at: _, ...copy }) => copy);
  }

  async #endedCopy(root: string, key: string, version: string): Promise<KnownCopy | undefined> {
    const read = this.#read.get(key);
    if (read?.version === version) return read.copy;
    const record = await readRecord(root, key).catch(() => undefined);
    if (record?.deviceId !== this.#options.deviceId) return;
    const { scope, receipt } = record;
    const isLeft = record.status.state === 'running';
    const status = isLeft ? { ...record.status, state: 'interrupted' as const } : record.status;
    const { capturedAt, backupDirectory, unread } = receipt ?? {};
    const whole = receipt && { capturedAt, backupDirectory, lacksFiles: unread !== undefined };
    const copy = { scope, status, ...whole };
    this.#read.set(key, { version, copy });
    return copy;
  }

  /** Has the present guide lie beside backups that were made with an earlier one, too. */
  async renewGuides(): Promise<void> {
    for (const { scope, capturedAt } of await this.ended()) {
      if (!capturedAt) continue;
      const { root, key } = await this.#location(scope);
      await this.#exclusive(key, async () => {
        // It may have been removed meanwhile.
        if (await standingAt(join(root, key))) await this.#placeGuide(root, key, scope, capturedAt);
      });
    }
  }

  /** Proves the newest complete copy of a website as it was made; whoever takes a file of it has to look at that. */
  async newestReceipt({
    accountId,
    orgId,
    siteId,
  }: Pick<CopyScope, 'accountId' | 'orgId' | 'siteId'>): Promise<SiteCopyReceipt | undefined> {
    const newest = (await this.ended()).findLast(
      ({ scope, capturedAt }) =>
        capturedAt !== undefined &&
        scope.accountId === accountId &&
        scope.orgId === orgId &&
        scope.siteId === siteId,
    );
    if (!newest) return;
    const { root, key } = await this.#location(newest.scope);
    return (await readRecord(root, key))?.receipt;
  }

  /** Removes a copy that doesn't run, with its backup, and tells whether there was one. */
  async remove(requested: CopyScope): Promise<boolean> {
    const { root, key, scope } = await this.#location(requested);
    return this.#exclusive(key, async () => {
      const record = await this.#load(root, key, scope);
      if (this.#running.has(key) || !record) return false;
      await remove(root, key, record.status.jobId);
      return true;
    });
  }

  /** Ends all copies, for sign-out and quit. */
  async stop(): Promise<void> {
    this.#generation += 1;
    const running = [...this.#running.values()];
    for (const { ending } of running) ending.abort();
    await Promise.all(running.map(({ ended }) => ended));
  }

  async #run(root: string, key: string, copy: RunningCopy, order: CopyOrder) {
    const end = await copyTo(join(root, key), copy, order);
    if (end.receipt) await this.#placeGuide(root, key, order.scope, end.receipt.capturedAt);
    await this.#exclusive(key, () => {
      // Not earlier: whoever is told that a copy is complete must be able to read its receipt.
      Object.assign(copy.record, end);
      return save(root, key, copy.record).finally(() => this.#running.delete(key));
    }).catch(() => {
      // The record still says "running", which the next look at it puts right.
    });
  }

  /** Whose website it is, and of which day, stands at its top. A backup is as good without it. */
  async #placeGuide(root: string, key: string, scope: CopyScope, capturedAt: string) {
    const { guide } = this.#options;
    if (!guide) return;
    const file = join(root, key, GUIDE);
    const former = await readFile(file, 'utf8').catch(() => '');
    const [, known] = /^# (http\S+), /.exec(former) ?? [];
    const address = known ?? (await guide.addressOf(scope).catch(() => undefined));
    const day = new Date(capturedAt).toLocaleString('en-GB', {
      dateStyle: 'long',
      timeStyle: 'short',
      timeZone: 'UTC',
    });
    const text = `# ${address ? `${address}, ` : ''}${day} UTC\n\n${guide.text}`;
    if (text !== former) await atomicFile(file, text).catch(() => {});
  }

  #admit(generation: number) {
    if (generation !== this.#generation) throw new Error(CONTEXT_CHANGED);
  }

  async #location(requested: CopyScope) {
    const { deviceId } = this.#options;
    const { data: scope } = copyScope.safeParse(requested);
    if (!deviceId || !scope)
      throw new Error('The copy is missing its current source or device identity.');
    return { root: await this.#folder(), key: scopeKey(scope, deviceId), scope };
  }

  async #folder() {
    const { root } = this.#options;
    const found = await lstat(root);
    if (!found.isDirectory() || found.mode & 0o077)
      throw new Error('The copy jobs directory is not private.');
    return realpath(root);
  }

  async #load(root: string, key: string, scope: CopyScope) {
    const record = await readRecord(root, key);
    if (!record) return undefined;
    const { deviceId } = this.#options;
    if (
      record.deviceId !== deviceId ||
      scopeKey(record.scope, deviceId) !== scopeKey(scope, deviceId)
    )
      throw new Error(FOREIGN);
    return record;
  }
}

/** Copies, and answers how that has ended. Meanwhile the record tells how far it has come. */
async function copyTo(
  folder: string,
  { record, ending }: RunningCopy,
  order: CopyOrder,
): Promise<Pick<CopyJobRecord, 'status' | 'receipt'>> {
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const receipt = await copySiteSnapshot({
      ...order,
      root: folder,
      jobId: record.status.jobId,
      signal: ending.signal,
      onProgress(status) {
        if (status.state === 'running') record.status = status;
      },
    });
    return { receipt, status: { ...reached(record), state: 'complete', phase: 'complete' } };
  } catch (error) {
    if (ending.signal.aborted) return { status: { ...reached(record), state: 'cancelled' } };
    order.onFailure?.(error);
    const failure =
      error instanceof CopyDatabaseError ? databaseRestoreFailure(error.failure) : undefined;
    return { status: { ...reached(record), state: 'interrupted', ...(failure && { failure }) } };
  }
}

/** The check begins anew with the next run. */
const reached = ({ status: { checked: _, ...status } }: CopyJobRecord): CopyJobStatus => status;

const FOREIGN = 'The saved copy belongs to another source or device.';

/** Names everything that a scope has on this computer. */
function scopeKey(scope: CopyScope, deviceId: string) {
  const { accountId, orgId, siteId, environment, sourceId, sourceRevision } = scope;
  const parts = [deviceId, accountId, orgId, siteId, environment, sourceId, sourceRevision];
  return createHash('sha256').update(JSON.stringify(parts)).digest('hex');
}

async function readRecord(root: string, key: string): Promise<CopyJobRecord | undefined> {
  const file = join(root, `${key}.json`);
  const found = await standingAt(file);
  if (!found) return undefined;
  if (!found.isFile() || found.nlink !== 1) throw new Error(NEEDS_ATTENTION);
  const { data } = copyJobRecord.safeParse(parsedJson(await readFile(file, 'utf8')));
  if (!data) throw new Error(FOREIGN);
  return data;
}

const save = (root: string, key: string, record: CopyJobRecord) =>
  atomicFile(join(root, `${key}.json`), JSON.stringify(record));

/** Finds out what a copy has reached that an earlier run of the app has not ended. */
async function reconcile(folder: string, record: CopyJobRecord) {
  const { scope, status } = record;
  const receipt = await readCompletedSiteCopy(folder, status.jobId, scope);
  if (receipt) {
    record.receipt = receipt;
    record.status = { ...status, state: 'complete', phase: 'complete' };
  } else {
    const interrupted = await readInterruptedSiteCopy(folder, status.jobId, scope);
    record.status = interrupted ?? { ...status, state: 'interrupted' };
  }
}

/** Takes the folder away in one step, so that nobody meets a half removed copy. */
async function remove(root: string, key: string, jobId: string) {
  const folder = join(root, key);
  await finishRemoval(root, key);
  if (await standingAt(folder)) {
    const unlock = await lockJob(folder, jobId);
    await rename(folder, join(root, `${key}${REMOVED}`)).finally(unlock);
  }
  await rm(join(root, `${key}.json`), { force: true });
  await finishRemoval(root, key);
}

async function finishRemoval(root: string, key: string) {
  const folder = join(root, `${key}${REMOVED}`);
  if (!(await standingAt(folder))) return;
  for (const name of await readdir(folder)) await removeFolder(join(folder, name));
  await rm(folder, { recursive: true });
}
