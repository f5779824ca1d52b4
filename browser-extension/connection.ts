import { BRIDGE_PROTOCOL, NATIVE_HOST } from '../shared/browser-bridge.ts';
import { createRuns, type Request } from './runs.ts';
import { showConnected } from './setting.ts';

const RECONNECT_AFTER = 1000;

let port: chrome.runtime.Port | undefined;

/**
 * Connects to the app, or waits for it: the program between the two is started by the browser and stays
 * until the app runs. An open connection keeps this program awake. Called again, it does nothing.
 */
export function connect() {
  if (port) return;
  void showConnected(false);
  const own = chrome.runtime.connectNative(NATIVE_HOST);
  port = own;
  const answer = createRuns();
  let admitted = false;
  own.onMessage.addListener(async (message: Request | { type: 'ready' }) => {
    if ('type' in message) {
      admitted = true;
      await showConnected(true);
      return;
    }
    const reply = await answer(message);
    // The connection may have ended meanwhile, and the request with it.
    if (port === own) own.postMessage(reply);
  });
  own.onDisconnect.addListener(async () => {
    // Unread, the reason would be reported as a fault of this program.
    void chrome.runtime.lastError;
    if (port !== own) return;
    port = undefined;
    await showConnected(false);
    if (await isReplaced()) chrome.runtime.reload();
    else if (admitted) setTimeout(connect, RECONNECT_AFTER);
  });
  own.postMessage({
    version: BRIDGE_PROTOCOL,
    type: 'hello',
    extensionId: chrome.runtime.id,
    extensionVersion: chrome.runtime.getManifest().version,
  });
}

export function disconnect() {
  port?.disconnect();
  port = undefined;
  void showConnected(false);
}

/** Whether the app has put a newer release into the folder from which the browser has loaded this one. */
async function isReplaced() {
  const { getManifest, getURL } = chrome.runtime;
  const manifest = await (await fetch(getURL('manifest.json'))).json();
  return manifest.version !== getManifest().version;
}
