import type { BridgeScope } from './broker.ts';

/** What a run announces itself with: the provider, and what the extension needs to know for it. */
export type ProviderChoice =
  | string
  | {
      provider: 'cloudways';
      handoff: { id: string; expiresAt: number; publicKey: string };
    }
  | { provider: 'godaddy'; mode: 'chat' };

/** The extension in the person's own Chrome, as the rest of the app sees it. */
export interface BrowserBridge {
  available: boolean;
  /**
   * Begins to listen, once; `ready` goes on telling whether an extension is connected, and `problem` why one that has
   * tried is not. Where there can be none, nobody is to wait for it.
   */
  start(): Promise<{ readonly ready: boolean; readonly problem?: string | undefined }>;
  close(): void;
  /** Helps the person to add the extension, for a run that waits for it. Otherwise it does nothing. */
  showSetup(runId: string): Promise<void>;
  /** The same with the extension's own page, for a person who has it. */
  showConnection(runId: string): Promise<void>;
  /**
   * Waits until the extension is there, and opens the run's session. `onWaiting` hears "false" once more than
   * "true". The run's signal takes the connection from every other session, too.
   */
  open(
    input: BridgeScope,
    signal: AbortSignal,
    onDisconnected: () => void,
    provider: ProviderChoice,
    onWaiting: (waiting: boolean) => void,
  ): Promise<BrowserBridgeSession>;
}

export interface BrowserBridgeSession {
  extensionVersion: string;
  request(op: string, fields?: object): Promise<unknown>;
  /** Tells the extension that the run is over. Called again, it waits for the same; it never fails. */
  close(): Promise<void>;
}
