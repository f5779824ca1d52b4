import type { TerminalEvent } from '../../shared/bridge/index.ts';
import type { Locale } from '../../shared/texts/index.ts';
import type { Session } from '../account/session/index.ts';
import type { AiTools, ToolPrograms } from '../ai/providers/index.ts';
import type { AppState } from '../base/state.ts';
import { terminalWebsite } from '../context/working-folder/index.ts';
import { LocalTerminals } from './local-terminals.ts';
import { MAC_ONLY, startTerminalProcess } from './process.ts';
import { TerminalWorkspaces, type TerminalWorkspacesOptions } from './workspaces.ts';

interface TerminalsOptions extends TerminalWorkspacesOptions {
  state: Pick<AppState, 'changingProviderAccount'>;
  session: () => Session | undefined;
  /** The shell of this system's terminals; without one there are none. */
  terminalShell: string | undefined;
  /** In which the person reads. */
  locale: () => Locale;
  programs: ToolPrograms;
  codexArguments: AiTools['codexInTerminal'];
  /** Where the terminals' output is kept. */
  directory: string;
  event(event: TerminalEvent): void;
}

/** The website terminals of this computer, for whoever is signed in. */
export function createTerminals(options: TerminalsOptions): LocalTerminals {
  const { state, session, terminalShell, directory, event } = options;
  const workspaces = new TerminalWorkspaces(options);
  return new LocalTerminals({
    session,
    canStart: () => !state.changingProviderAccount,
    directory,
    event,
    async authorize({ api }, scope) {
      if (!terminalShell) throw new Error(MAC_ONLY);
      await terminalWebsite(api, scope);
    },
    spawn: (start) => startTerminalProcess(start, { ...options, workspaces }),
  });
}
