import type { SiteCopyNative } from '../platform/index.ts';
import type { CopyPreview } from '../website-copies/index.ts';

interface Entry {
  /** Of the copy that is shown. */
  copy: string;
  ending: AbortController;
  settled: Promise<void>;
  state: 'starting' | 'ready' | 'failed';
  preview?: CopyPreview;
}

type Order = Omit<Parameters<SiteCopyNative['startPreview']>[0], 'signal'>;

/** Saved copies that this computer serves as websites, one for each website. */
export class CopyPreviews {
  readonly #start: SiteCopyNative['startPreview'];
  readonly #closeWindow: (url: string) => void;
  readonly #entries = new Map<string, Entry>();

  constructor(start: SiteCopyNative['startPreview'], closeWindow: (url: string) => void) {
    this.#start = start;
    this.#closeWindow = closeWindow;
  }

  /** What is shown of a website; nothing where nothing was asked for. */
  of(site: string): { state: Entry['state']; url?: string } | undefined {
    const entry = this.#entries.get(site);
    if (!entry) return;
    if (entry.state === 'ready' && !entry.preview?.alive()) entry.state = 'failed';
    return { state: entry.state, ...(entry.preview && { url: entry.preview.url }) };
  }

  /** Goes on with one that starts or runs; one that has failed is begun anew. */
  async show(site: string, copy: string, order: Order, caller: AbortSignal | undefined) {
    const state = this.of(site)?.state;
    if (state && state !== 'failed') return;
    await this.end(site);
    const ending = new AbortController();
    const { signal } = ending;
    const stop = () => ending.abort();
    caller?.addEventListener('abort', stop, { once: true });
    if (caller?.aborted) stop();
    const entry: Entry = { copy, ending, state: 'starting', settled: Promise.resolve() };
    this.#entries.set(site, entry);
    entry.settled = this.#start({ ...order, signal }).then(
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
    if (entry.preview) this.#closeWindow(entry.preview.url);
    if (this.#entries.get(site) === entry) this.#entries.delete(site);
  }

  async endAll() {
    await Promise.all([...this.#entries.keys()].map((site) => this.end(site)));
  }
}
