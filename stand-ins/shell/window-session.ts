import type { Session, WebRequest } from 'electron';
import type { WindowProxy } from './chromium.ts';

type Listener = Extract<Parameters<WebRequest['onBeforeRequest']>[0], (...values: never[]) => void>;

/** What a window may do on the network. */
export class WindowSession {
  proxy: WindowProxy | undefined;
  webRtcPolicy: string | undefined;
  #listener: Listener | undefined;
  readonly webRequest = {
    onBeforeRequest: (listener: Listener) => {
      this.#listener = listener;
    },
  };

  /** Counts for a window that has loaded nothing yet. */
  async setProxy(proxy: Parameters<Session['setProxy']>[0]) {
    this.proxy = proxy;
  }

  // The browser's own switches refuse every permission and every download; there is nobody to ask.
  setPermissionRequestHandler() {}
  setPermissionCheckHandler() {}
  on() {}

  get isFiltered() {
    return this.#listener !== undefined;
  }

  async mayRequest(url: string): Promise<boolean> {
    const listener = this.#listener;
    if (!listener) return true;
    return new Promise((resolve) =>
      listener({ url } as Parameters<Listener>[0], ({ cancel }) => resolve(!cancel)),
    );
  }
}
