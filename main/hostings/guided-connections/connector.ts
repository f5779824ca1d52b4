import type { ConnectorInput, HostingConnectorState } from '../../../shared/bridge/index.ts';
import type { BrowserBridge } from '../../browser-bridge/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';

/** What leads a hosting's connection through its provider's pages gets of the app. */
export interface ConnectorRun {
  input: ConnectorInput;
  /** The folder in which the AI tools work. */
  cwd: string;
  api: CloudCall;
  /** The person stops the run, signs out or quits. */
  signal: AbortSignal;
  browserBridge: BrowserBridge;
  emit: (state: HostingConnectorState) => void;
  /** Waits until the person has chosen one of these, which a state has to offer them. */
  select: (choices: readonly string[], signal: AbortSignal) => Promise<string>;
}

/**
 * Tells its first state at once and ends with exactly one that is complete, failed or stopped. It never fails: what
 * goes wrong is a sentence of its last state.
 */
export type Connector = (run: ConnectorRun) => Promise<void>;
