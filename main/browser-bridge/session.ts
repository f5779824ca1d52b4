import { SafeToolError } from '../base/errors/index.ts';
import type { BrowserBridgeSession, ProviderChoice } from './bridge.ts';
import type { BridgeScope, BrowserBroker } from './broker.ts';

interface SessionOptions {
  broker: BrowserBroker;
  scope: BridgeScope;
  signal: AbortSignal;
  provider: ProviderChoice;
  onDisconnected: () => void;
  /** Settles once an extension is connected. */
  connected: () => Promise<void>;
}

/** Announces a run to the extension. Whatever fails on the way drops the connection, and the extension comes again. */
export async function openSession(options: SessionOptions): Promise<BrowserBridgeSession> {
  const { broker, scope, signal, provider, onDisconnected, connected } = options;
  const disconnect = () => broker.disconnect();
  signal.addEventListener('abort', disconnect, { once: true });
  let unsubscribe = () => {};
  const stopListening = () => {
    unsubscribe();
    signal.removeEventListener('abort', disconnect);
  };
  try {
    await connected();
    signal.throwIfAborted();
    if (leadsChat(provider) && !canLeadChats(broker.connectedExtensionVersion))
      throw new SafeToolError(
        'GoDaddy chat setup requires Brightfen Browser Bridge 0.1.11 or newer. Update the browser extension and enable its browser connection.',
      );
    unsubscribe = broker.onDisconnected(onDisconnected);
    await broker.request(scope, 'begin', typeof provider === 'string' ? { provider } : provider);
  } catch (error) {
    stopListening();
    disconnect();
    throw error;
  }
  return {
    extensionVersion: broker.connectedExtensionVersion,
    async request(op, fields) {
      signal.throwIfAborted();
      const answer = await broker.request(scope, op, fields);
      signal.throwIfAborted();
      return answer;
    },
    close: finishOnce(async () => {
      stopListening();
      // The abort has already taken the connection.
      if (!signal.aborted) await broker.request(scope, 'finish').catch(disconnect);
    }),
  };
}

function finishOnce(finish: () => Promise<void>): () => Promise<void> {
  let finished: Promise<void> | undefined;
  return () => {
    finished ??= finish();
    return finished;
  };
}

const leadsChat = (provider: ProviderChoice) => typeof provider !== 'string' && 'mode' in provider;

function canLeadChats(version: string): boolean {
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)$/.exec(version)?.map(Number) ?? [];
  if (major === undefined || minor === undefined || patch === undefined) return false;
  return major > 0 || minor > 1 || (minor === 1 && patch >= 11);
}
