import type { ProviderId } from '../../shared/runs/index.ts';
import type { DesktopPlatform, DeveloperProfile } from '../platform/index.ts';
import { createClaude } from './claude/index.ts';
import { type ConnectionsOptions, createProviderConnections } from './connections.ts';
import { createToolPrograms } from './programs.ts';
import { createProviderQuestions, type PermissionSettings } from './questions/index.ts';
import { createProviderSessions } from './sessions.ts';
import type { ProviderAdapter, StartTurn } from './turn.ts';

export interface AiToolsOptions
  extends Pick<ConnectionsOptions, 'state' | 'signedIn' | 'terminalRuns'> {
  platform: DesktopPlatform;
  developerProfile: () => DeveloperProfile | undefined;
  settings: PermissionSettings & { brightfenOnly(): boolean };
  workspace: () => string;
}

/** The person's AI tools: what they are, what they are asked to do, and what they ask. */
export function createAiTools(options: AiToolsOptions) {
  const { platform, settings, workspace, developerProfile } = options;
  const programs = createToolPrograms({ platform, developerProfile });
  const sessions = createProviderSessions();
  const parts = { programs, sessions, settings, workspace };
  const adapters: Record<ProviderId, ProviderAdapter> = {
    'claude-code': createClaude(parts),
    codex: notInstalled,
  };
  const startTurn: StartTurn = (turn) => adapters[turn.selection.provider].startTurn(turn);

  return {
    ...sessions,
    ...createProviderQuestions(settings),
    ...createProviderConnections({ ...options, adapters, programs, sessions, os: platform.os }),
    startTurn,
    status: (provider: ProviderId, signal?: AbortSignal) => adapters[provider].status(signal),
    providers: () => Promise.all([adapters['claude-code'].status(), adapters.codex.status()]),
  };
}
export type AiTools = ReturnType<typeof createAiTools>;

const refuse = async (): Promise<never> => {
  throw new Error('Install Codex to connect ChatGPT');
};
const notInstalled: ProviderAdapter = {
  startTurn: refuse,
  signIn: refuse,
  signOut: refuse,
  status: async () => ({
    id: 'codex',
    name: 'ChatGPT',
    installed: false,
    connected: false,
    label: 'Install Codex to connect ChatGPT',
    models: [],
  }),
};
