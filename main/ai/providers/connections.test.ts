import { expect, test, vi } from 'vitest';
import type { ProviderStatus } from '../../../shared/runs/index.ts';
import { createState } from '../../base/state.ts';
import { composeDesktopPlatform } from '../../platform/index.ts';
import { createProviderConnections } from './connections.ts';
import { createToolPrograms } from './programs.ts';
import { createProviderSessions } from './sessions.ts';

const part = { prepare: async () => '' };
const platform = composeDesktopPlatform('darwin', { sealedCore: part, windowsCore: part });

/** Two tools that are not installed yet; the person signs in when `finish` is called. */
function start() {
  const status: ProviderStatus = {
    id: 'codex',
    name: 'ChatGPT',
    installed: false,
    connected: false,
    label: '',
    models: [],
  };
  const adapter = {
    startTurn: vi.fn(),
    status: async () => ({ ...status }),
    signIn: vi.fn(async () => {}),
    signOut: vi.fn(async () => {
      status.connected = false;
    }),
  };
  const sessions = createProviderSessions();
  const close = vi.fn();
  sessions.rememberProviderSession({ key: 'k', orgId: 'o', chatId: 'c' }, { close });
  const state = createState();
  const connections = createProviderConnections({
    adapters: { codex: adapter, 'claude-code': adapter },
    programs: createToolPrograms({ platform, developerProfile: () => undefined, home: '/none' }),
    sessions,
    os: 'macos',
    state,
    signedIn: () => true,
    terminalRuns: () => false,
    install: (_provider, _os, _programs, signal) =>
      new Promise((_resolve, reject) =>
        signal.addEventListener('abort', () => reject(signal.reason)),
      ),
  });
  return { ...connections, status, adapter, state, close };
}

test('one connection is made at a time, and a cancel makes room for the next', async () => {
  const { connectProvider, cancelProviderLogin, disconnectProvider, status } = start();
  const first = connectProvider('codex');
  await expect(connectProvider('claude-code')).rejects.toThrow(
    'Finish or cancel the current sign-in first.',
  );
  await expect(disconnectProvider('codex')).rejects.toThrow(
    'Finish active work and any sign-in before changing the AI account.',
  );
  cancelProviderLogin();
  await expect(first).rejects.toThrow('Connection canceled.');
  const early = connectProvider('codex');
  cancelProviderLogin();
  await expect(early).rejects.toThrow('Connection canceled.');
  status.connected = true;
  await connectProvider('codex');
});

test('signing out is for accounts that can, while no AI is at work, and ends every session', async () => {
  const { disconnectProvider, connectProvider, status, adapter, state, close } = start();
  const run = { cancel() {}, settled: Promise.resolve() };
  state.runs.set('reply', run);
  await expect(disconnectProvider('codex')).rejects.toThrow('Finish active work');
  state.runs.clear();
  await expect(disconnectProvider('codex')).rejects.toThrow(
    'This AI connection does not support sign-out.',
  );
  expect(close).not.toHaveBeenCalled();

  Object.assign(status, { connected: true, canSignOut: true });
  adapter.signOut.mockRejectedValueOnce(new Error('exit 3'));
  await expect(disconnectProvider('codex')).rejects.toThrow(
    'Could not sign out. Refresh the connection and try again.',
  );
  expect(close).toHaveBeenCalledOnce();
  adapter.signOut.mockResolvedValueOnce(undefined);
  await expect(disconnectProvider('codex')).rejects.toThrow(
    'The previous AI account is still connected.',
  );
  // The app is just asking for work, and gets some the first time.
  const ask = () => {
    state.runs.set('tick', run);
    state.pollingRuns.add('tick');
  };
  ask();
  const refused = disconnectProvider('codex');
  state.pollingRuns.clear();
  await expect(refused).rejects.toThrow('Finish active work');
  ask();
  const signingOut = disconnectProvider('codex');
  await expect(connectProvider('codex')).rejects.toThrow(
    'Wait until the AI account change finishes.',
  );
  state.runs.clear();
  state.pollingRuns.clear();
  await signingOut;
  expect(state.changingProviderAccount).toBe(false);
});
