/*
 * Keeps the folder of one cloud repository, its status and its record on disk in step with the
 * cloud. The constructor starts to load the record, and both requests and syncs wait for that. A
 * sync sends the person's edits first, then brings the cloud's newest state into the folder, and
 * writes the record last. One sync runs at a time and its callers share it; what goes wrong in it
 * is told through the status instead of being thrown.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import type { LocalRepositoryStatus, RepositoryScope } from '../../../shared/bridge/index.ts';
import {
  documentRequests,
  localDocumentPath,
  type RepositorySnapshot,
  repositoryAddress,
  repositoryRequestsAt,
  repositorySnapshot,
} from '../../../shared/cloud/index.ts';
import { cloudErrorMessage, diskIsFull, userErrorMessage } from '../../../shared/errors/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import {
  downloadHistory,
  type LeftFile,
  leftFilesMessages,
  movedDocuments,
  type OnSetAside,
  plainContextTree,
  type RepositoryApi,
  saveContextRepository,
  syncContextRepository,
} from '../context/index.ts';
import { plainParents, refuseLinks } from './place.ts';

const SYNC_EVERY = 30_000;

/**
 * Checks both the cloud's list and the entries of the record on disk. A new required field would
 * make a record that already holds documents fail as a whole, and the mirror would start as if it
 * had no copy.
 */
const documentEntry = z.object({
  id: z.uuid(),
  path: z.string(),
  title: z.string(),
  revision: z.number(),
  customized: z.boolean(),
  content_hash: z.string(),
  generated_at: z.string(),
  source_path: z.string().nullish(),
  aliases: z.array(z.string()).optional(),
});
type DocumentEntry = z.infer<typeof documentEntry>;

/**
 * A record without a list of documents still counts, with an empty one.
 */
const record = z.object({
  snapshot: repositorySnapshot,
  lastSynced: z.string(),
  documents: z.array(documentEntry).default([]),
});

interface MirrorOptions {
  root: string;
  scope: RepositoryScope;
  folder: string;
  metadata: string;
  api: CloudCall;
  /** Refuses as soon as the mirror is not the signed-in person's any more. */
  check: () => void;
  /** Hears of the person's edits that could not be joined with the cloud's. */
  onSetAside: OnSetAside;
}

/** One repository of the cloud as it lies on this computer, for the signed-in person. */
export class Mirror {
  readonly folder: string;
  /** The cloud has refused it; only a refresh asks again. */
  isDenied = false;
  documents: readonly DocumentEntry[] = [];
  /**
   * Replaced as a whole at each change, never altered in place. A null snapshot means that there
   * is no version to serve, either before the first download or after a refusal.
   */
  #status: LocalRepositoryStatus;
  /** What somebody has deleted, and the last sync has brought back. */
  #broughtBack: readonly LeftFile[] = [];
  readonly #options: MirrorOptions;
  readonly #endpoint: string;
  /**
   * Must be awaited before the folder or the snapshot is used; it rejects if a link is in the way
   * or the session has ended.
   */
  readonly #loaded: Promise<void>;
  #job: Promise<void> | undefined;
  /**
   * Milliseconds of the clock before which an unforced sync does nothing. At 0 the first one may
   * start at once.
   */
  #nextSync = 0;

  constructor(options: MirrorOptions) {
    const { orgId, siteId, kind } = options.scope;
    this.#options = options;
    this.folder = options.folder;
    this.#endpoint = repositoryAddress({ org: orgId, ...(siteId && { site: siteId }), kind });
    this.#status = {
      state: 'syncing',
      detail: 'Preparing local copy…',
      folder: options.folder,
      lastSynced: null,
      snapshot: null,
    };
    this.#loaded = this.#load();
    // Marks a failed load as handled, so that it does not count as an unhandled rejection while
    // nobody waits. Those who await the promise itself still get the error.
    this.#loaded.catch(() => {});
  }

  get status(): LocalRepositoryStatus {
    return { ...this.#status };
  }

  /** Makes sure that the copy is still its own and this person's. */
  async admit({ denied = false } = {}) {
    // The parents are looked at again for every request, since a folder may have been replaced by
    // a link after the load.
    await this.#loaded;
    plainParents(this.#options.root, this.folder);
    this.check({ denied });
  }

  check({ denied = false } = {}) {
    this.#options.check();
    // The reason that the refusal left in the status becomes the error's message.
    if (this.isDenied && !denied) throw new Error(this.#status.detail);
  }

  /** The version that the copy holds; the first one is waited for. */
  async version(): Promise<RepositorySnapshot> {
    await plainContextTree(this.folder);
    this.check();
    // Somebody may have deleted the folder.
    const isThere = () => standingAt(join(this.folder, '.git'));
    // The sync does not reject when it fails. That is why the snapshot and the folder are tested
    // again afterwards, with the status detail as the reason if there is still no snapshot.
    if (!this.#status.snapshot || !(await isThere())) {
      await this.sync({ forced: true });
      this.check();
    }
    const { snapshot, detail } = this.#status;
    if (!snapshot) throw new Error(detail);
    if (!(await isThere()))
      throw new Error(
        'The local copy was moved or deleted. It is downloaded again once Trellane can be reached.',
      );
    // Runs a second time because the sync may have written to the folder since the first.
    await plainContextTree(this.folder);
    return snapshot;
  }

  /** Fetches again what can't be read any more of the copy's history. */
  async mend() {
    const { head } = this.#status.snapshot ?? {};
    // Without a commit there is no history to fetch, and the caller simply tries again.
    if (head)
      await downloadHistory(
        this.folder,
        { head, localHead: null },
        this.#endpoint,
        this.#options.api,
      );
  }

  /** Answers when the sync has ended that runs or starts now. */
  sync({ forced = false } = {}): Promise<void> {
    // A forced call joins the running sync as well, so two never write to the folder together.
    // Whoever needs a sync that starts from now has to wait for this one first, as the refresh
    // does.
    if (this.#job) return this.#job;
    // Force overrides the interval but not a refusal by the cloud.
    if (this.isDenied || (!forced && Date.now() < this.#nextSync)) return Promise.resolve();
    this.#tell({
      state: 'syncing',
      detail: this.#status.snapshot ? 'Syncing with Trellane…' : 'Downloading first local copy…',
    });
    this.#job = this.#syncOnce()
      .catch((error) => this.#explain(error))
      .finally(() => {
        // Counted from the end, after failures too, so a slow or failing sync is followed by a
        // full pause.
        this.#nextSync = Date.now() + SYNC_EVERY;
        this.#job = undefined;
      });
    return this.#job;
  }

  /** Waits for a running sync, asks again where the cloud has refused, and brings everything up to date. */
  async refresh() {
    if (this.isDenied) {
      try {
        const { snapshot } = repositoryRequestsAt(this.#endpoint);
        // One small question settles whether access is back. Any failure, even a lost connection,
        // leaves the mirror denied and changes just the detail.
        await ask(this.#options.api, snapshot, { query: {} });
        this.check({ denied: true });
        this.isDenied = false;
      } catch (error) {
        this.check({ denied: true });
        this.#tell({ detail: accessMessage(error) });
        return;
      }
    }
    // Without this wait the forced sync would be the one already running, which may have asked the
    // cloud before the refresh was wanted.
    await this.#job;
    await this.sync({ forced: true });
  }

  async #load() {
    const { root, folder, metadata, check } = this.#options;
    // Comes before the read, so that a link can't lead the record or the folder elsewhere.
    await refuseLinks(root, folder, metadata);
    // One that is damaged, or can't be read, is written anew by the next sync.
    const text = await readFile(metadata, 'utf8').catch(() => '');
    const known = record.safeParse(parsedJson(text)).data;
    if (known) {
      // The snapshot is told after this step has passed; if it throws, the load fails and no
      // request is admitted.
      await plainContextTree(folder);
      this.documents = known.documents;
      this.#tell({
        state: 'ready',
        detail: 'Local copy · checking for updates',
        snapshot: known.snapshot,
        lastSynced: known.lastSynced,
      });
    }
    check();
  }

  async #syncOnce() {
    const { root, folder, scope, onSetAside } = this.#options;
    await this.#loaded;
    plainParents(root, folder);
    // The check runs before and after each call. A session that ends while the cloud is answering
    // stops the sync before the answer is used.
    const api: RepositoryApi = async (path, method, body) => {
      this.check();
      if (method === 'POST' && path.endsWith('/files'))
        this.#tell({ detail: 'Saving local changes to Trellane…' });
      const answer = await this.#options.api(path, method, body);
      this.check();
      return answer;
    };
    // Held from before the sync, to tell later whether the head has moved. Null means a first
    // download, where there are no local edits to save.
    const former = this.#status.snapshot;
    const { snapshot } = repositoryRequestsAt(this.#endpoint);
    const newest = () => ask(api, snapshot, { query: {} });
    let remote = await newest();
    let left: readonly LeftFile[] = [];
    if (former) {
      await plainContextTree(folder);
      const moved = await movedDocuments(folder, this.documents);
      // Local edits go out before the newest state comes in. The result counts as true when the
      // cloud may hold something newer than what was asked above, and then the snapshot is asked
      // for again.
      const saved = await saveContextRepository(folder, this.#endpoint, api, moved, undefined, {
        left(files) {
          left = files;
        },
        setAside: onSetAside,
      }).catch((error) => {
        if (!(error instanceof CloudRequestError)) throw error;
        // The cloud has moved on in the meantime. A 1 makes the sync read the newest state again
        // and carry on from there.
        if (error.status === 409) return 1;
        // Whoever may only read goes on reading.
        if (error.status === 403) {
          // The edits are reported with the cloud's reason, and the 0 lets the sync go on with the
          // snapshot it already has.
          const refusal = error.message;
          onSetAside({ repository: this.#endpoint, folder, paths: [], refusal });
          return 0;
        }
        throw error;
      });
      if (saved) remote = await newest();
    }
    const held = await syncContextRepository(folder, this.#endpoint, api, {
      newest: remote,
      onProgress: (count) =>
        this.#tell({
          detail: `Downloading Git history · ${count.toLocaleString()} objects verified`,
        }),
      onSetAside,
    });
    const { orgId, siteId, kind } = scope;
    // The list is asked for when the head has moved, which includes the first download. The new
    // snapshot enters the status further down, so if this request fails, the next sync still sees
    // a moved head and asks again.
    if (kind === 'context' && siteId && held.head !== former?.head) {
      const documents = await ask(api, documentRequests.list, { org: orgId, site: siteId });
      this.documents = z.array(documentEntry).parse(documents);
    }
    this.check();
    const lastSynced = new Date().toISOString();
    // They are there again by the next time, when the person may still wonder.
    const deleted = left.filter(({ reason }) => reason === 'deleted');
    // The notice outlives the sync that found the deletion. If one file is brought back now and
    // the next sync finds no deletion and the same head, it is still mentioned; a new head or
    // other deletions replace the list.
    if (deleted.length || held.head !== former?.head) this.#broughtBack = deleted;
    const told = [...left.filter((file) => !deleted.includes(file)), ...this.#broughtBack];
    const news = leftFilesMessages(told).join(' ');
    this.#tell({
      state: told.length ? 'attention' : 'ready',
      detail: ['Synced with Trellane', ...(news ? [news] : [])].join('. '),
      snapshot: held,
      lastSynced,
    });
    // The record comes last, so that it never names a snapshot that the folder has not received
    // yet. If the write fails, the ready state told above gives way to the error's.
    await mkdir(dirname(this.#options.metadata), { recursive: true, mode: 0o700 });
    await atomicFile(
      this.#options.metadata,
      JSON.stringify({ snapshot: held, lastSynced, documents: this.documents }),
    );
  }

  #explain(error: unknown) {
    const hasFiles = this.#status.snapshot !== null;
    // Dropping the snapshot stops the mirror from serving versions. The folder and the record on
    // disk are left as they are.
    if (error instanceof CloudRequestError && [401, 403, 404].includes(error.status)) {
      this.isDenied = true;
      this.#tell({ state: 'blocked', snapshot: null, detail: accessMessage(error) });
    } else if (isOffline(error))
      this.#tell({
        state: 'offline',
        detail: hasFiles
          ? 'Offline · local files available. Sync resumes when connected.'
          : 'First download paused · retrying when connected.',
      });
    else
      this.#tell({
        state: 'attention',
        detail:
          isForDevelopers(error) && cloudErrorMessage(error) !== diskIsFull
            ? 'Sync needs attention. Local files were preserved.'
            : cloudErrorMessage(error),
      });
  }

  #tell(changes: Partial<LocalRepositoryStatus>) {
    this.#status = { ...this.#status, ...changes };
  }
}

export const documentPathOf = (entry: DocumentEntry) => localDocumentPath(entry);

/**
 * A fetch without a connection rejects with a TypeError; requests that are aborted or run out of
 * time are known by name.
 */
const isOffline = (error: unknown) =>
  error instanceof Error &&
  (error instanceof TypeError || /^(Abort|Timeout)Error$/.test(error.name));

/** What the system and the Git library say names codes and places, and is no sentence for the person. */
const isForDevelopers = (error: unknown) =>
  !(error instanceof CloudRequestError) && Object.hasOwn(Object(error), 'code');

function accessMessage(error: unknown): string {
  // Zero stands for anything that is no answer of the cloud, and leads to the general message
  // below.
  const status = error instanceof CloudRequestError ? error.status : 0;
  if (status === 401)
    return 'Your Trellane sign-in has expired. Sign in again, then retry loading context. Your local files are kept.';
  if (status === 404)
    return 'This context repository is unavailable. Check that the website still belongs to this workspace, then retry. Your local files are kept.';
  const message = userErrorMessage(error);
  // An empty message or the bare word of a refusal tells the person nothing, so a full sentence
  // takes its place.
  return message && !['Denied', 'Forbidden'].includes(message)
    ? message
    : userErrorMessage('Access to this repository is no longer available.');
}
