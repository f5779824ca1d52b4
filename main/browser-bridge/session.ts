/*
 * Opens one run's session on a broker connection that other runs may share. It waits for a
 * connection, checks the extension's version where the provider needs it, sends "begin", and
 * returns an object whose requests end early when the run's signal aborts. An abort, a failed
 * begin and a call to close lead to the same finish, which runs once.
 */
import { SafeToolError } from '../base/errors/index.ts';
import type { BrowserBridgeSession, ProviderChoice } from './bridge.ts';
import type { BridgeScope, BrowserBroker } from './broker.ts';
import { BrowserBridgeError } from './failure.ts';

interface SessionOptions {
  broker: BrowserBroker;
  scope: BridgeScope;
  signal: AbortSignal;
  provider: ProviderChoice;
  onDisconnected: () => void;
  /** Settles once an extension is connected. */
  connected: () => Promise<void>;
}

/**
 * Announces a run to the extension. Others may work over the same connection: whoever stops one ends no other, and what
 * is still asked for the stopped one is waited for no longer.
 */
export async function openSession(options: SessionOptions): Promise<BrowserBridgeSession> {
  const { broker, scope, signal, provider, onDisconnected, connected } = options;
  await connected();
  signal.throwIfAborted();
  if (leadsChat(provider) && !canLeadChats(broker.connectedExtensionVersion))
    throw new SafeToolError(
      'GoDaddy chat setup requires Brightfen Browser Bridge 0.1.11 or newer. Update the browser extension and enable its browser connection.',
    );
  const ask = (op: string, fields?: object) =>
    unlessStopped(signal, op, broker.request(scope, op, fields));
  const unsubscribe = broker.onDisconnected(onDisconnected);
  // The request goes out now but is awaited further down, so that finish can already refer to it.
  // A provider given as a string is wrapped in an object; any other is sent as it is.
  const begun = broker.request(
    scope,
    'begin',
    typeof provider === 'string' ? { provider } : provider,
  );
  const finish = finishOnce(async () => {
    unsubscribe();
    signal.removeEventListener('abort', finish);
    // Waits for begin to settle, because the extension is told to finish only a run that it has
    // begun. If that message fails, the connection is dropped.
    const hasBegun = await begun.then(
      () => true,
      () => false,
    );
    if (hasBegun) await broker.request(scope, 'finish').catch(() => broker.disconnect());
  });
  signal.addEventListener('abort', finish, { once: true });
  await unlessStopped(signal, 'begin', begun).catch((error) => {
    void finish();
    throw error;
  });
  return {
    extensionVersion: broker.connectedExtensionVersion,
    async request(op, fields) {
      signal.throwIfAborted();
      return ask(op, fields);
    },
    close: finish,
  };
}

/**
 * Ends the wait and not the request itself. The signal must not have aborted beforehand, since its
 * event would not fire again; the callers check this first. The finally step removes the listener,
 * so a long run does not gather one per request.
 */
async function unlessStopped<Answer>(signal: AbortSignal, op: string, answer: Promise<Answer>) {
  const listening = new AbortController();
  const stopped = new Promise<never>((_, reject) => {
    const stop = () => reject(new BrowserBridgeError('closed', op));
    signal.addEventListener('abort', stop, { signal: listening.signal });
  });
  return Promise.race([answer, stopped]).finally(() => listening.abort());
}

function finishOnce(finish: () => Promise<void>): () => Promise<void> {
  let finished: Promise<void> | undefined;
  return () => {
    finished ??= finish();
    return finished;
  };
}

const leadsChat = (provider: ProviderChoice) => typeof provider !== 'string' && 'mode' in provider;

/**
 * Compares numbers and not text: 0.1.9 is too old, while 0.1.11, 0.2.0 and 1.0.0 pass. A version
 * not made of exactly three numbers, such as 0.1.11-beta, counts as unable.
 */
function canLeadChats(version: string): boolean {
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)$/.exec(version)?.map(Number) ?? [];
  if (major === undefined || minor === undefined || patch === undefined) return false;
  return major > 0 || minor > 1 || (minor === 1 && patch >= 11);
}
