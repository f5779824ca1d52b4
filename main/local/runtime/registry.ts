import { statSync } from 'node:fs';
import { join } from 'node:path';
import {
  type Admit,
  type LocalPagesCheck,
  LocalPreparationError,
  type LocalPreparationResult,
  type LocalRuntimeEnvironment,
  preparedFolder,
} from '../app/index.ts';
import { UnguardedWebsite } from './page.ts';
import { type ContainedServer, startContainedLocalWordPress } from './php-server.ts';
import { verifyLocalWordPressUrl } from './router-check.ts';
import { type LocalRoute, routeContainedLocalWordPress } from './routing.ts';
import type { LocalRequest, RoutedSite } from './site-state.ts';

interface RuntimeParts {
  sandboxLauncher: string;
  /** Where the Local app's router listens. */
  routerPort?: number;
}

export interface RuntimeOrder {
  /** Holds the website's runtime records; the runtime is known by it. */
  directory: string;
  /** Whose it is, as `localAuthority` writes it. */
  authority: string;
  site: RoutedSite;
  runtime: LocalRuntimeEnvironment;
  request: LocalRequest;
  signal: AbortSignal;
  admit: Admit;
  /** The right to let the website run, which is asked for as long as it does. */
  keepAlive: Admit;
}

interface Entry {
  /** Ends the runtime, while it starts and afterwards. */
  ending: AbortController;
  sitePath: string;
  authority: string;
  started: Promise<{ server: ContainedServer; http: LocalPagesCheck }>;
  /** Once it has started. */
  server?: ContainedServer;
  /** What its pages are proven with. */
  guarding: string;
}

/** The prepared websites that run, at most one for each website of a person. They last as long as the app does. */
export class LocalWordPressRuntimes {
  readonly #parts: RuntimeParts;
  readonly #entries = new Map<string, Entry>();
  readonly #starting = new Set<string>();
  /** How often all and each site were stopped: a start that began before must not go on. */
  #stops = 0;
  readonly #siteStops = new Map<string, number>();

  constructor(parts: RuntimeParts) {
    this.#parts = parts;
  }

  /** Starts the website, or proves that the running one still shows its pages. */
  async start(order: RuntimeOrder): Promise<NonNullable<LocalPreparationResult['localRuntime']>> {
    const { directory, site, signal, admit } = order;
    const stops = this.#stopsOf(site.path);
    if (this.#starting.has(directory))
      throw new LocalPreparationError('This Local runtime is already starting.');
    this.#starting.add(directory);
    try {
      const proven = await this.#proveRunning(order);
      if (proven) return { state: 'running', url: site.url, http: proven };
      await admit();
      signal.throwIfAborted();
      if (this.#stopsOf(site.path) !== stops) throw startupStopped();
      return { state: 'running', url: site.url, http: await this.#startNew(order) };
    } finally {
      this.#starting.delete(directory);
    }
  }

  /**
   * Whether the website of this authority runs; not yet while it starts, and not any more once somebody has changed what its guard
   * depends on, until the next start has proven it anew.
   */
  running(authority: string): boolean {
    return [...this.#entries.values()].some(
      (entry) =>
        entry.authority === authority &&
        isAlive(entry) &&
        entry.guarding === guardingOf(entry.sitePath),
    );
  }

  /** Ends what runs from a website's folder, and every start of it that has begun. */
  stopSite(sitePath: string): Promise<void> {
    this.#siteStops.set(sitePath, (this.#siteStops.get(sitePath) ?? 0) + 1);
    return this.#end([...this.#entries].filter(([, entry]) => entry.sitePath === sitePath));
  }

  /** Ends everything that runs, and every start that has begun. */
  stop(): Promise<void> {
    this.#stops++;
    return this.#end([...this.#entries]);
  }

  #stopsOf(sitePath: string) {
    return `${this.#stops}/${this.#siteStops.get(sitePath) ?? 0}`;
  }

  async #end(entries: readonly (readonly [string, Entry])[]) {
    for (const [, { ending }] of entries) ending.abort(startupStopped());
    await Promise.all(
      entries.map(async ([directory, entry]) => {
        const started = await entry.started.catch(() => undefined);
        await started?.server.stop();
        if (this.#entries.get(directory) === entry) this.#entries.delete(directory);
      }),
    );
  }

  /** Answers nothing where a new one has to be started; whatever ran there has ended by then. */
  async #proveRunning(order: RuntimeOrder): Promise<LocalPagesCheck | undefined> {
    const { directory, authority, site, signal, admit } = order;
    const entry = this.#entries.get(directory);
    if (!entry) return undefined;
    if (entry.authority !== authority || !isAlive(entry)) {
      await this.#end([[directory, entry]]);
      return undefined;
    }
    await admit();
    signal.throwIfAborted();
    const guarding = guardingOf(site.path);
    const http = await this.#verify(site.url, signal, admit).catch(async (error) => {
      if (error instanceof UnguardedWebsite) await this.#end([[directory, entry]]);
      throw error;
    });
    if (!isAlive(entry))
      throw new LocalPreparationError(
        'The Local runtime stopped during verification. Retry its startup.',
      );
    entry.guarding = guarding;
    return http;
  }

  #verify(url: string, signal: AbortSignal, admit: Admit) {
    return verifyLocalWordPressUrl({ url, signal, admit, port: this.#parts.routerPort });
  }

  async #startNew(order: RuntimeOrder): Promise<LocalPagesCheck> {
    const { directory, authority, site, signal } = order;
    const ending = new AbortController();
    // Only the start belongs to the request: the website goes on without it.
    const cancel = () => ending.abort(signal.reason);
    signal.addEventListener('abort', cancel, { once: true });
    const started = this.#launch(order, ending).finally(() =>
      signal.removeEventListener('abort', cancel),
    );
    const guarding = guardingOf(site.path);
    const entry: Entry = { ending, sitePath: site.path, authority, started, guarding };
    this.#entries.set(directory, entry);
    try {
      const { server, http } = await started;
      entry.server = server;
      return http;
    } catch (error) {
      if (this.#entries.get(directory) === entry) this.#entries.delete(directory);
      throw error;
    }
  }

  async #launch(order: RuntimeOrder, ending: AbortController) {
    const { directory, site, runtime, request, admit, keepAlive } = order;
    const { signal } = ending;
    const databaseSocket = runtime.mysqlArgs
      .find((argument) => argument.startsWith('--socket='))
      ?.slice('--socket='.length);
    if (!databaseSocket)
      throw new LocalPreparationError('The selected Local database socket is missing.');
    const server = await startContainedLocalWordPress({
      target: preparedFolder(site.path),
      runtime,
      databaseSocket,
      sandboxLauncher: this.#parts.sandboxLauncher,
      signal,
      keepAlive,
    });
    let route: LocalRoute | undefined;
    try {
      route = await routeContainedLocalWordPress({
        directory: join(directory, 'routing'),
        site,
        socket: server.socket,
        request,
        signal,
        admit,
      });
      const http = await this.#verify(site.url, signal, admit);
      await keepAlive();
      signal.throwIfAborted();
      if (!server.alive())
        throw new LocalPreparationError('The contained Local runtime stopped before verification.');
      return { server, http };
    } catch (error) {
      ending.abort(error);
      await server.stop();
      await route?.restore();
      throw error;
    }
  }
}

const isAlive = ({ ending, server }: Entry) => !ending.signal.aborted && !!server?.alive();

/** When the settings were last written, and the folder in which the guard lies. */
const guardingOf = (sitePath: string) =>
  ['wp-config.php', 'wp-content/mu-plugins']
    .map((name) => join(preparedFolder(sitePath), name))
    .map((path) => statSync(path, { throwIfNoEntry: false })?.ctimeMs)
    .join();

const startupStopped = () =>
  new LocalPreparationError('Local startup was stopped. Retry from the current session.');
