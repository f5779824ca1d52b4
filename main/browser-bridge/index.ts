import { homedir } from 'node:os';
import type { BrowserBridge } from './bridge.ts';
import type { BridgeScope, BrowserBroker } from './broker.ts';
import { initialize } from './listener.ts';
import { bridgeRoot, chromeFolder } from './places.ts';
import type { Extension } from './release.ts';
import { openSession } from './session.ts';
import { createSetupPages } from './setup-pages.ts';

export type { BrowserBridge, BrowserBridgeSession } from './bridge.ts';
export { BrowserBridgeError, isRetryable, wasDone } from './failure.ts';
export { carriedExtension } from './release.ts';

interface BrowserBridgeOptions {
  packaged: boolean;
  /** The app's own program, and the script with which it serves the browser. */
  executable: string;
  hostScript: string;
  extension: Extension;
  home?: string;
  /** The user folder of another browser than the person's Chrome. */
  browserFolder?: string;
  /** What opens pages and folders, with the arguments of macOS's own program for it. */
  opener?: string;
}

/** Whether a browser finds the app by itself, and so expects it whenever it runs. */
export const isExpected = ({
  packaged,
  browserFolder,
}: Pick<BrowserBridgeOptions, 'packaged' | 'browserFolder'>) =>
  packaged || browserFolder !== undefined;

/** The connection to the extension in the person's own Chrome. Making it starts nothing. */
export function createBrowserBridge(options: BrowserBridgeOptions): BrowserBridge {
  const { packaged, executable, hostScript, extension, browserFolder, home = homedir() } = options;
  const folder = bridgeRoot(home, packaged);
  /** The runs that wait for the extension. */
  const setups = new Map<string, { signal: AbortSignal; busy: boolean }>();
  let starting: Promise<BrowserBroker> | undefined;
  let broker: BrowserBroker | undefined;

  function listen(): Promise<BrowserBroker> {
    starting ??= initialize({
      packaged,
      folder,
      browserFolder: browserFolder ?? chromeFolder(home),
      announced: isExpected(options),
      executable,
      hostScript,
      extension,
    }).then(
      (started) => {
        broker = started;
        return started;
      },
      (error) => {
        starting = undefined;
        throw error;
      },
    );
    return starting;
  }

  /** Whoever begins anew right after a stop has the extension still. */
  async function start(): Promise<BrowserBroker> {
    const listening = await listen();
    await listening.settled();
    return listening;
  }

  return {
    available: true,
    start,
    close: () => void broker?.close(),
    ...createSetupPages({
      setups,
      extension,
      folder,
      opener: options.opener ?? '/usr/bin/open',
      isConnected: () => broker?.ready === true,
    }),
    async open(
      { runId, orgId, hostingId }: BridgeScope,
      signal,
      onDisconnected,
      provider,
      onWaiting,
    ) {
      signal.throwIfAborted();
      const listening = await listen();
      return openSession({
        broker: listening,
        scope: { runId, orgId, hostingId },
        signal,
        provider,
        onDisconnected,
        async connected() {
          setups.set(runId, { signal, busy: false });
          try {
            if (!listening.ready) {
              onWaiting(true);
              await listening.waitForBrowser(signal);
              signal.throwIfAborted();
              onWaiting(false);
            }
            onWaiting(false);
          } finally {
            setups.delete(runId);
          }
        },
      });
    },
  };
}
