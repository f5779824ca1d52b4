/*
 * Opens browser pages for a run that is waiting for the extension, by starting an external opener
 * program. Both methods go through one guard, which looks up the run and lets one piece of work at
 * a time proceed for it. Setup prefers the store page and otherwise prepares the package folder
 * for loading by hand.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { BrowserBridge } from './bridge.ts';
import { isExtensionId } from './extension-id.ts';
import { prepareExtension } from './prepare.ts';
import { browserInstallUrl, type Extension } from './release.ts';

const OPENER_LIMIT = 10_000;

interface SetupPagesOptions {
  setups: ReadonlyMap<string, { signal: AbortSignal; busy: boolean }>;
  extension: Extension;
  folder: string;
  opener: string;
  isConnected: () => boolean;
}

/** Opens what the person needs to add or enable the extension, for a run that waits for it. */
export function createSetupPages(
  options: SetupPagesOptions,
): Pick<BrowserBridge, 'showSetup' | 'showConnection'> {
  const { setups, extension, folder, opener, isConnected } = options;
  const { release, identity, browserStoreListing } = extension;
  // Arguments are passed as a list without a shell. An abort or the time limit ends the opener and
  // rejects the promise.
  const open = (signal: AbortSignal, ...args: string[]) =>
    promisify(execFile)(opener, args, { signal, timeout: OPENER_LIMIT });
  const openInChrome = (signal: AbortSignal, address: string) =>
    open(signal, '-a', 'Google Chrome', address);

  async function forWaitingRun(runId: string, work: (signal: AbortSignal) => Promise<void>) {
    const setup = setups.get(runId);
    // An unknown run, one already being served, or an existing connection makes the call end
    // quietly, without an error.
    if (!setup || setup.busy || isConnected()) return;
    const { signal } = setup;
    signal.throwIfAborted();
    // Nothing is awaited between the check and this line, so two quick calls cannot both get
    // through.
    setup.busy = true;
    try {
      await work(signal);
      signal.throwIfAborted();
    } finally {
      setup.busy = false;
    }
  }

  return {
    showSetup: (runId) =>
      forWaitingRun(runId, async (signal) => {
        const storePage = browserInstallUrl(browserStoreListing, identity.storeExtensionId);
        if (storePage) {
          await openInChrome(signal, storePage);
        } else if (release.channel === 'unpacked-preview') {
          // The folder is prepared first, so a failed download or a changed folder rejects before
          // anything opens.
          await open(signal, '-R', await prepareExtension(folder, release, signal));
          await openInChrome(signal, 'chrome://extensions/');
        }
      }),
    showConnection: (runId) =>
      forWaitingRun(runId, async (signal) => {
        const id = identity.storeExtensionId || release.extensionId;
        if (!isExtensionId(id)) throw new Error('Invalid extension identity');
        await openInChrome(signal, `chrome-extension://${id}/popup.html`);
      }),
  };
}
