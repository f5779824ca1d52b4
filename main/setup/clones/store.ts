import { join } from 'node:path';
import { hashOf } from '../../../shared/hash.ts';
import type { Session } from '../../account/session/index.ts';
import { keyedQueue, standingAt } from '../../base/files/index.ts';
import { persistent } from '../../cloud/call/index.ts';
import type { CopySpace } from '../../copies/backups/index.ts';
import {
  type CopyDatabaseRuntime,
  type CopyPreview,
  type CopyScope,
  Pace,
  type SiteCopyJobs,
  type SiteCopyReceipt,
} from '../../copies/jobs/index.ts';
import { demandDownloadFolder, demandPrivateFolder, stagedTree } from './folders.ts';
import type { CloneProblem } from './problems.ts';
import { type CloneRecord, loadClone, saveClone } from './record.ts';
import { type CloneSource, describeCloneSource } from './source.ts';

export interface CloneStoreOptions {
  /** Holds all copies of this computer. */
  root: string;
  deviceId: string;
  /** Keeps proven copies in the folder "jobs" below it. */
  jobs: SiteCopyJobs;
  session: () => Session | undefined;
  space: CopySpace;
}

/** What is known of a clone only while the app runs. */
export interface LiveClone {
  paces: Record<'files' | 'database' | 'check', Pace>;
  /** How much of the running check is done, from 0 to 1. */
  checked?: number;
  walk?: { at: number; website: Promise<WebsiteSize> };
  verifying?: Promise<void>;
  /** The saved copy as it was found the last time; proving it reads every byte. */
  receipt?: Promise<SiteCopyReceipt | undefined>;
  /** What was found wrong with it. */
  doubt?: string;
  preview?: {
    ending: AbortController;
    settled: Promise<void>;
    state: 'starting' | 'ready' | 'failed';
    running?: CopyPreview;
  };
  /** Another reply keeps the conversation from starting. */
  isWaiting?: boolean;
  launchFailed?: Extract<CloneProblem, 'ai-provider' | 'launch'>;
}

interface WebsiteSize {
  bytes: number;
  files: number;
}

export interface Measured {
  websiteBytes: number;
  websiteFiles: number;
  databaseBytes: number;
  inventoryBytes: number;
  transferBytes: number;
  /** Of an export that is on its way; it gets its place when it is whole. */
  exportedBytes: number;
}

const SOURCE_KEPT = 30_000;
/** An AI gives up a tool that takes minutes to answer. */
const LONGEST_ABSENCE = 30_000;
const WALK_KEPT = 3000;

export const CONTEXT_CHANGED = 'The signed-in website clone context changed.';
export const SIGNED_OUT = 'Sign in before cloning a website.';

/** Where an agent puts what it downloads. */
export const destinationOf = (staging: string) => ({
  root: staging,
  website: join(staging, 'website'),
  database: join(staging, 'database.sql'),
  inventory: join(staging, 'source-inventory.tsv'),
  transfer: join(staging, 'transfer'),
});

/** Remembers the clones of this computer, and what is on their way. */
export class CloneStore {
  readonly options: CloneStoreOptions;
  /** Reading and changing a record happens in turn. */
  readonly inTurn = keyedQueue();
  /** Of the programs that prove a backup, once they had to be fetched. */
  runtime: CopyDatabaseRuntime | undefined;
  #lifetime = new AbortController();
  #live = new Map<string, LiveClone>();
  #sources = new Map<string, { at: number; source: CloneSource }>();

  constructor(options: CloneStoreOptions) {
    this.options = options;
  }

  get lifetime(): AbortSignal {
    return this.#lifetime.signal;
  }

  person(): Session {
    const person = this.options.session();
    if (!person) throw new Error(SIGNED_OUT);
    return person;
  }

  /** Tells later whether the same person is still at work. */
  watch(): () => boolean {
    const { signal } = this.person();
    const { lifetime } = this;
    return () => !signal.aborted && !lifetime.aborted;
  }

  keyOf(actorId: string, orgId: string, siteId: string): string {
    return hashOf(JSON.stringify([this.options.deviceId, actorId, orgId, siteId]));
  }

  live(key: string): LiveClone {
    const known = this.#live.get(key);
    if (known) return known;
    const live: LiveClone = {
      paces: { files: new Pace(), database: new Pace(), check: new Pace() },
    };
    this.#live.set(key, live);
    return live;
  }

  forgetLive(key: string) {
    this.#live.delete(key);
  }

  async source(
    { orgId, siteId }: { orgId: string; siteId: string },
    mayBeKnown = false,
  ): Promise<CloneSource> {
    const { userId, api } = this.person();
    const key = this.keyOf(userId, orgId, siteId);
    const known = this.#sources.get(key);
    if (mayBeKnown && known && Date.now() - known.at < SOURCE_KEPT) return known.source;
    const source = await describeCloneSource(api, userId, orgId, siteId);
    this.#sources.set(key, { at: Date.now(), source });
    return source;
  }

  /** The same for work that nobody watches, which goes on once a lost connection is back. */
  lastingSource({ orgId, siteId }: { orgId: string; siteId: string }): Promise<CloneSource> {
    const { userId, api } = this.person();
    const lasting = persistent(api, { signal: this.lifetime, limit: LONGEST_ABSENCE });
    return describeCloneSource(lasting, userId, orgId, siteId);
  }

  async load(key: string): Promise<CloneRecord | undefined> {
    const { root, deviceId } = this.options;
    for (const folder of [root, join(root, 'jobs'), join(root, 'clone')])
      await demandPrivateFolder(folder);
    return loadClone(this.#fileOf(key), { key, deviceId });
  }

  save(record: CloneRecord): Promise<void> {
    return saveClone(this.#fileOf(record.key), record);
  }

  /** Changes the record as it stands then, unless another operation has taken its place. */
  change(
    { key, operationId }: CloneRecord,
    edit: (record: CloneRecord) => void,
  ): Promise<CloneRecord | undefined> {
    return this.inTurn(key, async () => {
      const record = await this.load(key);
      if (record?.operationId !== operationId) return;
      edit(record);
      await this.save(record);
      return record;
    });
  }

  staging({ operationId }: CloneRecord): string {
    return join(this.options.root, 'clone', operationId);
  }

  async prepareStaging(record: CloneRecord): Promise<string> {
    const staging = this.staging(record);
    await demandPrivateFolder(staging);
    const { website, transfer } = destinationOf(staging);
    for (const folder of [website, transfer]) await demandDownloadFolder(folder);
    return staging;
  }

  scope(record: CloneRecord, attempt = record.verification.attempt): CopyScope {
    const { actorId, orgId, siteId, environment, binding, operationId } = record;
    return {
      accountId: actorId,
      orgId,
      siteId,
      sourceId: siteId,
      environment,
      sourceRevision: `clone:${binding}:${operationId}:${attempt}`,
    };
  }

  /** What is really on this computer. Walking a large website costs something, so it is done now and then. */
  async measure(record: CloneRecord, fresh = false): Promise<Measured> {
    const live = this.live(record.key);
    const { website, transfer, database, inventory } = destinationOf(this.staging(record));
    const { lifetime } = this;
    const before = live.walk;
    if (!before || fresh || Date.now() - before.at >= WALK_KEPT) {
      const size = stagedTree(website, lifetime).then(({ bytes, files }) => ({
        bytes,
        files: files.length,
      }));
      live.walk = {
        at: Date.now(),
        website: size.catch(() => before?.website ?? { bytes: 0, files: 0 }),
      };
    }
    const [size, moving, databaseBytes, inventoryBytes, exportedBytes] = await Promise.all([
      live.walk?.website ?? { bytes: 0, files: 0 },
      stagedTree(transfer, lifetime).catch(() => ({ bytes: 0 })),
      sizeOf(database),
      sizeOf(inventory),
      sizeOf(join(transfer, 'database.sql')),
    ]);
    return {
      websiteBytes: size.bytes,
      websiteFiles: size.files,
      databaseBytes,
      inventoryBytes,
      transferBytes: moving.bytes,
      exportedBytes,
    };
  }

  /** Ends all work of the signed-in person. Nothing that was downloaded or proven is removed. */
  async stop(closePreview: (url: string) => void) {
    this.#lifetime.abort();
    this.#lifetime = new AbortController();
    const ended = [...this.#live.values()];
    this.#live.clear();
    this.#sources.clear();
    await Promise.all(ended.map(({ verifying }) => verifying));
    for (const { preview } of ended) {
      preview?.ending.abort();
      await preview?.settled;
      await preview?.running?.stop();
      if (preview?.running) closePreview(preview.running.url);
    }
    await this.options.jobs.stop();
  }

  #fileOf(key: string): string {
    return join(this.options.root, 'clone', `${key}.json`);
  }
}

async function sizeOf(file: string): Promise<number> {
  const found = await standingAt(file);
  return found?.isFile() ? found.size : 0;
}
