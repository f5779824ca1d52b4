import type { ToolPrograms } from './programs.ts';
import type { ProviderSessions } from './sessions.ts';

/** What the adapters of the AI tools share. */
export interface ProviderParts {
  programs: ToolPrograms;
  sessions: ProviderSessions;
  settings: { brightfenOnly(): boolean; autoPermissions(): boolean };
  /** All working folders lie in it, and the tools sign in and out there. */
  workingRoot: () => string;
  /** Opens a web page in the person’s own browser. */
  openBrowser(address: string): Promise<void>;
}
