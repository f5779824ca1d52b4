import type { ProviderId, ProviderStatus } from '../../../shared/runs/index.ts';
import { type AppState, untilPollingEnds } from '../../base/state.ts';
import type { DesktopSystem } from '../../platform/index.ts';
import { CONNECTION_CANCELED, installProvider } from './install.ts';
import type { ToolPrograms } from './programs.ts';
import type { ProviderSessions } from './sessions.ts';
import type { ProviderAdapter } from './turn.ts';
import { readProviderVersion } from './versions.ts';

const CHANGING = 'Wait until the AI account change finishes.';
const BUSY = 'Finish or cancel the current sign-in first.';
const AT_WORK = 'Finish active work and any sign-in before changing the AI account.';

export interface ConnectionsOptions {
  adapters: Readonly<Record<ProviderId, ProviderAdapter>>;
  programs: ToolPrograms;
  sessions: ProviderSessions;
  os: DesktopSystem;
  /** Read by everything that must not start an AI tool while its account changes. */
  state: Pick<AppState, 'changingProviderAccount' | 'runs' | 'pollingRuns'>;
  /** Whether a confirmed person is signed in to the app and not signing out. */
  signedIn: () => boolean;
  terminalRuns: () => boolean;
  install?: typeof installProvider;
}

/** Connects the AI tools to the person's own accounts, installing them first where needed. */
export function createProviderConnections(options: ConnectionsOptions) {
  const { adapters, programs, sessions, os, state, signedIn, terminalRuns } = options;
  const { install = installProvider } = options;
  /** The connection that is being made. */
  let login: AbortController | undefined;
  /** Every wish to connect, from its first moment: a cancel counts also while the tool is still asked for its state. */
  const wishes = new Set<AbortController>();

  async function usable(provider: ProviderId, signal: AbortSignal): Promise<boolean> {
    try {
      const executable = await programs.find(provider);
      if (!executable) return false;
      await readProviderVersion(provider, executable, programs, signal);
      return true;
    } catch {
      signal.throwIfAborted();
      return false;
    }
  }

  async function connect(
    provider: ProviderId,
    { installed }: ProviderStatus,
    own: AbortController,
  ) {
    if (login) throw new Error(BUSY);
    login = own;
    const { signal } = own;
    try {
      if (!installed || !(await usable(provider, signal))) {
        await install(provider, os, programs, signal);
        if (!(await usable(provider, signal)))
          throw new Error(
            'Trellane could not finish preparing the connection software. Try Connect again.',
          );
      }
      await adapters[provider].signIn(signal);
    } finally {
      if (login === own) login = undefined;
    }
  }

  return {
    providerLoginActive: () => login !== undefined,
    cancelProviderLogin() {
      for (const wish of wishes) wish.abort();
    },

    /** Answers when the tool is connected. */
    async connectProvider(provider: ProviderId): Promise<void> {
      if (state.changingProviderAccount) throw new Error(CHANGING);
      const wish = new AbortController();
      const { signal } = wish;
      wishes.add(wish);
      try {
        const status = await adapters[provider].status(signal);
        signal.throwIfAborted();
        if (state.changingProviderAccount) throw new Error(CHANGING);
        if (!status.connected) await connect(provider, status, wish);
      } catch (error) {
        throw error === signal.reason ? new Error(CONNECTION_CANCELED) : error;
      } finally {
        wishes.delete(wish);
      }
    },

    /** Signs the tool out of its account. No AI may be at work meanwhile. */
    async disconnectProvider(provider: ProviderId): Promise<void> {
      if (!signedIn()) throw new Error('Sign in before changing the AI account.');
      const isAtWork = () => state.runs.size > state.pollingRuns.size || terminalRuns();
      if (state.changingProviderAccount || login || isAtWork()) throw new Error(AT_WORK);
      state.changingProviderAccount = true;
      const adapter = adapters[provider];
      try {
        await untilPollingEnds(state);
        if (isAtWork()) throw new Error(AT_WORK);
        if (!(await adapter.status()).canSignOut)
          throw new Error('This AI connection does not support sign-out.');
        await adapter
          .signOut()
          .catch(() => {
            throw new Error('Could not sign out. Refresh the connection and try again.');
          })
          .finally(() => sessions.clearProviderSessions());
        if ((await adapter.status()).connected)
          throw new Error('The previous AI account is still connected.');
      } finally {
        state.changingProviderAccount = false;
      }
    },
  };
}
