import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import {
  type AnswerOf,
  type CopyAction,
  type CopyExport,
  type CopySource,
  type copyRequests,
  EXPORT_CUT_OFF,
  type InputOf,
} from '../../shared/cloud/index.ts';
import type { Database, Row } from '../database/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Instances } from '../instances/index.ts';
import {
  NothingStarted,
  restoredSince,
  restoring,
  type ServerPlace,
  TooManyWords,
  type WebsiteServers,
} from '../website-server/index.ts';
import { noteLinks } from './accepted-links.ts';
import { exportWebsite, type Progress } from './export-website.ts';
import { ExportFault } from './fault.ts';
import { copySourceOf, isBoundTo } from './source.ts';
import { batchOf, chunkOf, filePage, folderPage } from './stored-export.ts';
import { TOO_MANY } from './website-files.ts';

interface Options {
  database: Database;
  servers: Pick<WebsiteServers, 'placeFor' | 'runLong' | 'onAccessChange'>;
  /** Holds a folder for each export. */
  folder: string;
  /** The other instances of the service, where there can be any. */
  others: () => Pick<Instances, 'id' | 'others'> | undefined;
}

/** Who asks, and of which website. */
export interface Asking {
  org: string;
  siteId: string;
  userId: string;
}

/** What is exported. */
interface Source {
  binding: string;
  place: ServerPlace;
  url: string;
}

interface Running {
  progress: Progress;
  ending: AbortController;
  done: Promise<void>;
}

type Known = Row<'website_exports'>;
type Changes = Partial<Pick<Known, 'state' | 'error' | 'asked_at'>> &
  Partial<Record<'manifest' | 'progress', string | null>>;
type Operation = InputOf<typeof copyRequests.operate>['body'];

/** How long an export waits for somebody to ask for it. */
const KEPT = 7 * 24 * 60 * 60_000;
/** An export is asked for many times a second; the database need not hear of each. */
const NOTED_EVERY = 60 * 60_000;
const PROGRESS_EVERY = 1000;

/** So long a copy waits until its website is back from a backup. */
const LONGEST_RESTORE = 60 * 60_000;

/** In bytes. It names every link, and an app reads no answer of 16 MB. */
const LONGEST_MANIFEST = 15 * 1024 * 1024;

const NOTHING_YET: Progress = { filesCopied: 0, bytesCopied: 0 };

const GONE = 'This export of the website is over. Begin a new copy.';
const CHANGED = 'The connection to this website has changed. Begin a new copy.';
const ENDED = 'The access to this website has ended.';

/** Makes exports of websites, and hands them out piece by piece until they are released. */
export class WebsiteExports {
  readonly #options: Options;
  readonly #running = new Map<string, Running>();
  #isTidying = false;
  #shallTidy = false;

  constructor(options: Options) {
    this.#options = options;
    options.servers.onAccessChange(() => this.tidy());
  }

  /** What the person's own access leads to. */
  async source(asking: Asking): Promise<CopySource> {
    return (await this.#sourceFor(asking)).source;
  }

  async operate(
    id: string,
    asking: Asking,
    { binding, request }: Operation,
  ): Promise<AnswerOf<typeof copyRequests.operate>> {
    const known = await this.#known(id, asking);
    if (request.action === 'release') {
      if (known) await this.#forget(id);
      return { released: true };
    }
    const { source, place } = await this.#sourceFor(asking);
    if (!isBoundTo(source, binding)) throw new Refusal(409, CHANGED);
    if (request.action === 'begin') {
      await this.#begin(id, { known, binding, place, url: source.url, ...asking });
      return {};
    }
    if (!known) throw notFound('copy');
    if (known.state === 'gone' || known.binding !== binding) throw new Refusal(409, GONE);
    return request.action === 'status' ? this.#status(known) : this.#read(known, request);
  }

  /** Removes what nobody may have any longer, what nobody wants, and what a sudden end has left behind. */
  tidy() {
    this.#shallTidy = true;
    if (this.#isTidying) return;
    this.#isTidying = true;
    void (async () => {
      // Whoever lost an access meanwhile may have been looked at already.
      while (this.#shallTidy) {
        this.#shallTidy = false;
        await this.#tidy().catch((error) => console.error('Exports of websites:', error));
      }
      this.#isTidying = false;
    })();
  }

  get areRunning(): boolean {
    return this.#running.size > 0;
  }

  async close() {
    const running = [...this.#running.values()];
    for (const { ending } of running) ending.abort(new ExportFault(EXPORT_CUT_OFF));
    await Promise.all(running.map(({ done }) => done));
  }

  async #sourceFor({ userId, org, siteId }: Asking) {
    const place = await this.#options.servers.placeFor(userId, org, siteId);
    if (typeof place === 'string') throw new Refusal(409, place);
    return { place, source: await copySourceOf(this.#options.database, siteId, place) };
  }

  /** An export is its maker's own: for everybody else there is none of that id. */
  async #known(id: string, { siteId, userId }: Asking): Promise<Known | undefined> {
    const known = await this.#row(id);
    if (known && (known.site_id !== siteId || known.user_id !== userId)) throw notFound('copy');
    if (known && Date.now() - +known.asked_at > NOTED_EVERY)
      await this.#change(id, { asked_at: new Date() });
    return known;
  }

  #row(id: string): Promise<Known | undefined> {
    return this.#options.database
      .selectFrom('website_exports')
      .selectAll()
      .where('id', '=', id)
      .executeTakeFirst();
  }

  async #begin(id: string, order: Asking & Source & { known?: Known }) {
    const { known, binding, siteId, userId } = order;
    if (known?.state === 'gone') throw new Refusal(409, GONE);
    if (known?.state === 'complete' || this.#running.has(id)) return;
    if (known && (await this.#runsElsewhere(known))) return;
    const progress = { ...NOTHING_YET };
    const ending = new AbortController();
    const running: Running = { progress, ending, done: Promise.resolve() };
    this.#running.set(id, running);
    try {
      const begun = {
        binding,
        state: 'running' as const,
        error: null,
        progress: null,
        asked_at: new Date(),
        instance_id: this.#options.others()?.id ?? null,
      };
      const own = await this.#options.database
        .insertInto('website_exports')
        .values({ id, site_id: siteId, user_id: userId, ...begun })
        .onConflict((conflict) =>
          conflict
            .column('id')
            .doUpdateSet(begun)
            // As it was read: another instance may have begun it since.
            .where('website_exports.state', '=', known?.state ?? 'interrupted')
            .where(
              'website_exports.instance_id',
              'is not distinct from',
              known?.instance_id ?? null,
            ),
        )
        .returning('id')
        .executeTakeFirst();
      if (!own) {
        this.#running.delete(id);
        return;
      }
    } catch (error) {
      this.#running.delete(id);
      throw error;
    }
    running.done = this.#export(id, running, order).finally(() => this.#running.delete(id));
  }

  async #export(
    id: string,
    { progress, ending }: Running,
    { siteId, binding, place, url }: Pick<Asking, 'siteId'> & Source,
  ) {
    const { signal } = ending;
    const { servers } = this.#options;
    const folder = this.#folderOf(id);
    const telling = setInterval(() => {
      this.#changeRunning(id, { progress: JSON.stringify(progress) }).then(
        // Somebody has released it at another instance.
        (isWanted) => isWanted || ending.abort(new ExportFault(GONE)),
        () => {},
      );
    }, PROGRESS_EVERY).unref();
    try {
      await this.#untilBack(siteId, signal);
      const begun = new Date();
      const contents = await exportWebsite(
        (command) => servers.runLong(place, { ...command, signal }),
        { from: place.folder, folder, progress },
      );
      signal.throwIfAborted();
      if (await restoredSince(this.#options.database, siteId, begun))
        throw new ExportFault(EXPORT_CUT_OFF);
      await noteLinks(this.#options.database, siteId, contents.links ?? []);
      const manifest = JSON.stringify({ ...contents, jobId: id, binding });
      if (Buffer.byteLength(manifest) > LONGEST_MANIFEST) throw new ExportFault(TOO_MANY);
      if (await this.#changeRunning(id, { state: 'complete', manifest })) return;
    } catch (failure) {
      const error = sentenceOf(signal.aborted ? signal.reason : failure, url);
      await this.#changeRunning(id, { state: 'interrupted', error }).catch(() => {});
    } finally {
      clearInterval(telling);
      // What nobody reads any more would wait on the website's server for ever.
      ending.abort();
    }
    await rm(folder, { recursive: true, force: true });
  }

  /** What is read of a website that comes back from its backup would be neither the one nor the other. */
  async #untilBack(siteId: string, signal: AbortSignal) {
    const end = Date.now() + LONGEST_RESTORE;
    while (await restoring(this.#options.database, siteId).executeTakeFirst()) {
      if (Date.now() > end)
        throw new ExportFault(
          'This website is still being brought back from its backup. Copy it afterwards.',
        );
      await pause(2000, undefined, { signal });
    }
  }

  async #status(known: Known): Promise<CopyExport> {
    const { id, binding, state, manifest, error } = known;
    const identity = { jobId: id, binding };
    const elsewhere = (await this.#runsElsewhere(known)) && (known.progress ?? NOTHING_YET);
    const progress = this.#running.get(id)?.progress || elsewhere;
    if (progress) return { identity, state: progress.phase ? 'running' : 'starting', ...progress };
    // It has ended since its row was read.
    const now = state === 'running' ? await this.#row(id) : undefined;
    if (now && now.state !== 'running') return this.#status(now);
    if (state !== 'complete' || !manifest)
      return {
        identity,
        state: 'interrupted',
        filesCopied: 0,
        bytesCopied: 0,
        error: error ?? EXPORT_CUT_OFF,
      };
    return {
      identity,
      state: 'complete',
      phase: 'complete',
      filesCopied: manifest.files,
      bytesCopied: manifest.fileBytes + manifest.database.bytes,
      expectedFiles: manifest.files,
      fileBytes: manifest.fileBytes,
      databaseBytes: manifest.database.bytes,
      snapshot: manifest,
    };
  }

  async #read(
    { id, manifest }: Known,
    request: Exclude<CopyAction, { action: 'begin' | 'status' | 'release' }>,
  ) {
    if (!manifest) throw new Refusal(409, 'This export of the website is not finished yet.');
    const folder = this.#folderOf(id);
    const pages = request.action === 'directory-page' ? manifest.directoryPages : manifest.pages;
    if (request.page >= pages) throw notFound('part of the copy');
    switch (request.action) {
      case 'directory-page':
        return folderPage(folder, request.page);
      case 'page':
        return filePage(folder, request.page);
      case 'batch':
        return batchOf(folder, request.page, request.index);
      case 'chunk': {
        const chunk = await chunkOf(folder, manifest, request);
        if (!chunk) throw notFound('part of the copy');
        return chunk;
      }
    }
  }

  async #runsElsewhere({ state, instance_id }: Pick<Known, 'state' | 'instance_id'>) {
    const others = this.#options.others();
    if (state !== 'running' || !instance_id || !others || instance_id === others.id) return false;
    return (await others.others()).includes(instance_id);
  }

  async #tidy() {
    const { database, servers, folder } = this.#options;
    // Before the rows: a folder that is made meanwhile belongs to an export that is not among them.
    const folders = await readdir(folder).catch(() => []);
    const kept = await database
      .selectFrom('website_exports')
      .innerJoin('websites', 'websites.id', 'site_id')
      .select(['website_exports.id', 'user_id', 'site_id', 'workspace_id'])
      .select(['state', 'binding', 'asked_at', 'instance_id'])
      .where('state', 'in', ['running', 'complete'])
      .execute();
    const wanted = new Set<string>();
    for (const known of kept) {
      const { id, user_id, site_id, workspace_id, state, binding, asked_at } = known;
      if (await this.#runsElsewhere(known)) {
        wanted.add(id);
        continue;
      }
      // One that a former service has begun is made anew when somebody asks for it.
      if (state === 'running' && !this.#running.has(id)) continue;
      // So is one that a restored service has no files of.
      if (state === 'complete' && !existsSync(this.#folderOf(id))) {
        await this.#change(id, { state: 'interrupted', manifest: null });
        continue;
      }
      const place = await servers.placeFor(user_id, workspace_id, site_id);
      const isAllowed =
        typeof place !== 'string' &&
        isBoundTo(await copySourceOf(database, site_id, place), binding);
      const running = this.#running.get(id);
      if (running && !isAllowed) running.ending.abort(new ExportFault(ENDED));
      else if (!running && (!isAllowed || Date.now() - +asked_at > KEPT)) await this.#forget(id);
      else wanted.add(id);
    }
    for (const name of folders)
      if (!wanted.has(name) && !this.#running.has(name))
        await rm(join(folder, name), { recursive: true, force: true });
  }

  async #forget(id: string) {
    const running = this.#running.get(id);
    running?.ending.abort(new ExportFault(GONE));
    await running?.done;
    await this.#change(id, { state: 'gone', manifest: null });
    await rm(this.#folderOf(id), { recursive: true, force: true });
  }

  async #change(id: string, values: Changes) {
    await this.#options.database
      .updateTable('website_exports')
      .set(values)
      .where('id', '=', id)
      .execute();
  }

  /** Answers whether it is still wanted. */
  async #changeRunning(id: string, values: Changes): Promise<boolean> {
    const changed = await this.#options.database
      .updateTable('website_exports')
      .set(values)
      .where('id', '=', id)
      .where('state', '=', 'running')
      .returning('id')
      .executeTakeFirst();
    return changed !== undefined;
  }

  #folderOf(id: string): string {
    return join(this.#options.folder, id);
  }
}

function sentenceOf(failure: unknown, url: string): string {
  if (failure instanceof ExportFault || failure instanceof NothingStarted) return failure.message;
  if (failure instanceof TooManyWords)
    return `${new URL(url).host} prints more messages on its server than Trellane can read. Look there for their cause, then try again.`;
  console.error(`Export of ${url}:`, failure);
  return 'Trellane could not read the whole website. Try again.';
}
