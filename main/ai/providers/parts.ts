import type { ToolPrograms } from './programs.ts';
import type { ProviderSessions } from './sessions.ts';

/** What the adapters of the AI tools share. */
export interface ProviderParts {
  programs: ToolPrograms;
  sessions: ProviderSessions;
  settings: { brightfenOnly(): boolean; autoPermissions(): boolean };
  /** The provider workspace, where the tools sign in and out. */
  workspace: () => string;
  /** Opens a web page in the person’s own browser. */
  openBrowser(address: string): Promise<void>;
}
