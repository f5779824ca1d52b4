import { setTimeout as pause } from 'node:timers/promises';
import type { BrowserWindow } from 'electron';
import type { LiveRun } from '../../shared/runs/index.ts';

/** Work that sign-out, quitting and Stop must be able to end; `settled` completes when it has ended. */
export interface RegisteredRun {
  /** Whoever only leaves wants finished work to go on; whoever presses Stop does not. */
  cancel(isUnwanted?: boolean): void;
  settled: Promise<void>;
  /** The Action that it carries out. */
  taskId?: string;
}

/** What the main process knows right now. One instance; the composition root hands out what others need. */
export interface AppState {
  window: BrowserWindow | undefined;
  /** Pending registration hand-off, by its id. */
  registrationHandoff: string | undefined;
  signingOut: boolean;
  /** Nothing new begins any more. */
  quitting: boolean;
  changingProviderAccount: boolean;
  runs: Map<string, RegisteredRun>;
  /** Keyed by workspace and chat id, joined by a colon. */
  activeChatRuns: Map<string, LiveRun>;
  /** Background ticks that have not claimed a task yet: closing the window does not ask about them. */
  pollingRuns: Set<string>;
  connectorRunId: string | undefined;
  steppingAside: boolean;
}

export const createState = (): AppState => ({
  window: undefined,
  registrationHandoff: undefined,
  signingOut: false,
  quitting: false,
  changingProviderAccount: false,
  runs: new Map(),
  activeChatRuns: new Map(),
  pollingRuns: new Set(),
  connectorRunId: undefined,
  steppingAside: false,
});

/**
 * Completes when no background tick is asking for work any more. The question is none itself, and comes every few
 * seconds; what it brings is.
 */
export async function untilPollingEnds({ pollingRuns }: Pick<AppState, 'pollingRuns'>) {
  while (pollingRuns.size) await pause(50);
}
