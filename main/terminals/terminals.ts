import type { TerminalEvent } from '../../shared/bridge/index.ts';
import type { ToolPrograms } from '../ai/providers/index.ts';
import type { CloudCall } from '../cloud/call/index.ts';
import { terminalWebsite, type WorkspaceApi } from '../context/working-folder/index.ts';
import type { TerminalIdentity } from './identity.ts';
import { LocalTerminals } from './local-terminals.ts';
import { MAC_ONLY, startTerminalProcess } from './process.ts';
import type { StartRelay } from './saved-ssh.ts';
import { TerminalWorkspaces, type TerminalWorkspacesOptions } from './workspaces.ts';

interface TerminalsOptions
  extends Pick<TerminalWorkspacesOptions, 'base' | 'origin' | 'preparation' | 'beginEdits'> {
  state: {
    repositoryUser: string | undefined;
    signingOut: boolean;
    changingProviderAccount: boolean;
  };
  cookie: () => string;
  api: CloudCall;
  /** The shell of this system's terminals; without one there are none. */
  terminalShell: string | undefined;
  programs: ToolPrograms;
  startRelay: StartRelay;
  /** Where the terminals' output is kept. */
  directory: string;
  event(event: TerminalEvent): void;
}

/** The website terminals of this computer, for whoever is signed in. */
export function createTerminals(options: TerminalsOptions): LocalTerminals {
  const { state, cookie, api, terminalShell, programs } = options;

  const personalApi =
    ({ userId }: TerminalIdentity, signal?: AbortSignal): WorkspaceApi =>
    async (path, method, body) => {
      if (state.repositoryUser !== userId || (state.signingOut && method !== 'DELETE'))
        throw new Error('The signed-in account changed.');
      return api(path, method, body, undefined, signal);
    };
  const workspaces = new TerminalWorkspaces({
    ...options,
    cookie: ({ userId }) => (userId === state.repositoryUser ? cookie() : ''),
    api: personalApi,
  });

  return new LocalTerminals({
    user: () => (state.signingOut || !cookie() ? undefined : state.repositoryUser),
    canStart: () => !state.changingProviderAccount,
    directory: options.directory,
    event: options.event,
    async authorize(scope) {
      if (!terminalShell) throw new Error(MAC_ONLY);
      await terminalWebsite((...request) => api(...request), scope);
    },
    spawn: (start) => startTerminalProcess(start, { terminalShell, programs, workspaces }),
  });
}
