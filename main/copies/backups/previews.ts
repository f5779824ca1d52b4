import type { SiteCopyRequest, SiteCopyView } from '../../../shared/bridge/index.ts';
import type {
  CopyDatabaseRuntime,
  CopyPreview,
  SiteCopyNative,
  SiteCopyReceipt,
} from '../jobs/index.ts';
import type { BackupCall } from './call.ts';
import { CONTEXT_CHANGED } from './copy-request.ts';

interface Entry {
  /** Of the copy that is shown. */
  copy: string;
  ending: AbortController;
  settled: Promise<void>;
  state: 'starting' | 'ready' | 'failed';
  preview?: CopyPreview;
}

type Order = Omit<Parameters<SiteCopyNative['startPreview']>[0], 'signal'>;

export interface PreviewOptions {
  native: Pick<SiteCopyNative, 'php' | 'startPreview'>;
  /** Shows how to install the program that runs WordPress on this computer. */
  installLocal(): void;
  openPreview(url: string): Promise<void>;
  closePreview(url: string): void;
}

const LOCAL_ACTIONS: readonly SiteCopyRequest['action'][] = [
  'prepare-local',
  'install-local',
  'open-local',
];
const NO_LOCAL = 'Install Local, then check the saved copy again.';

/** Saved copies that this computer serves as websites, one for each website. */
export class CopyPreviews {
  readonly #options: PreviewOptions;
  readonly #entries = new Map<string, Entry>();

  constructor(options: PreviewOptions) {
    this.#options = options;
  }

  /** Does what was asked for, and answers how the copy stands as a website; nothing where no route begins with it. */
  async answer(
    call: BackupCall,
    copy: {
      site: string;
      key: string;
      receipt: SiteCopyReceipt | undefined;
      runtime: CopyDatabaseRuntime | undefined;
    },
    { localFirst }: { localFirst: boolean },
  ): Promise<SiteCopyView['local']> {
    const { action } = call.request;
    const { site, key, receipt, runtime } = copy;
    if (!localFirst) {
      if (LOCAL_ACTIONS.includes(action)) throw new Error(CONTEXT_CHANGED);
      return;
    }
    const php = await this.#options.native.php();
    call.check();
    if (action === 'prepare-local') {
      if (!receipt || !runtime || !php) throw new Error(NO_LOCAL);
      await this.#show(site, key, { receipt, runtime, php }, call);
    } else if (LOCAL_ACTIONS.includes(action)) {
      if (!receipt) throw new Error(CONTEXT_CHANGED);
      if (action === 'install-local') this.#options.installLocal();
      else {
        const { state, url } = this.#of(site) ?? {};
        if (state !== 'ready' || !url) throw new Error(CONTEXT_CHANGED);
        await this.#options.openPreview(url);
      }
    }
    return this.#of(site) ?? { state: php ? 'available' : 'missing' };
  }

  /** What is shown of a website; nothing where nothing was asked for. */
  #of(site: string): { state: Entry['state']; url?: string } | undefined {
    const entry = this.#entries.get(site);
    if (!entry) return;
    if (entry.state === 'ready' && !entry.preview?.alive()) entry.state = 'failed';
    return { state: entry.state, ...(entry.preview && { url: entry.preview.url }) };
  }

  /** Goes on with one that starts or runs; one that has failed is begun anew. */
  async #show(site: string, copy: string, order: Order, call: BackupCall) {
    const state = this.#of(site)?.state;
    if (state && state !== 'failed') return;
    await this.end(site);
    // Nobody would end what begins after the person has left.
    call.check();
    const ending = new AbortController();
    const { signal } = ending;
    call.signal?.addEventListener('abort', () => ending.abort(), { once: true });
    const entry: Entry = { copy, ending, state: 'starting', settled: Promise.resolve() };
    this.#entries.set(site, entry);
    entry.settled = this.#options.native.startPreview({ ...order, signal }).then(
      async (preview) => {
        if (signal.aborted) return preview.stop();
        entry.preview = preview;
        entry.state = 'ready';
      },
      () => {
        entry.state = 'failed';
      },
    );
  }

  /** Ends what is shown of a website, unless it is this copy. */
  async end(site: string, except?: string) {
    const entry = this.#entries.get(site);
    if (!entry || entry.copy === except) return;
    entry.ending.abort();
    await entry.settled;
    await entry.preview?.stop();
    if (entry.preview) this.#options.closePreview(entry.preview.url);
    if (this.#entries.get(site) === entry) this.#entries.delete(site);
  }

  async endAll() {
    await Promise.all([...this.#entries.keys()].map((site) => this.end(site)));
  }
}
