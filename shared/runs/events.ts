import type { AppAction } from './app-action.ts';
import type { ProviderRequest } from './providers.ts';
import type { TokenUsage } from './token-usage.ts';

/** One step of what a reply does, shown live and saved with the reply. */
export interface ToolActivityStep {
  id: string;
  name: string;
  state: 'running' | 'complete' | 'failed';
  /** A question shown with two to four answer buttons. */
  question?: { text: string; answers: string[] };
  progress?: { kind: 'working' | 'finding' | 'blocked'; message: string };
  written?: WrittenDocuments;
}

/** The step that names these. */
export const SAVE_DOCUMENTS = 'Save project documents';

/** What a reply has written for all later conversations of a website, or of the workspace. */
export interface WrittenDocuments {
  siteId: string | null;
  /**
   * In the context of it; skills lie beside that, in "skills/". What only this computer has, for the agents of all the
   * person's websites, is named by its full path.
   */
  paths: string[];
}

/**
 * The step of a reply that is written and waits for commands on a website's server. While it runs, its progress
 * names them.
 */
export const WAITING_FOR_COMMAND = 'Waiting for the website command to finish';

/** The last step of every reply; its progress tells how the reply ended. */
export const RESPONSE_ENDING = 'Response ending';

/** The only step of what the AI says by itself, once work that a reply has left in the background ends. */
export const BACKGROUND_WORK_ENDED = 'Background work ended';
/** Whether a message has these steps that the AI has said by itself: it answers nothing, and ends no reply. */
export const isUnasked = (activity: readonly { name: string }[]) =>
  activity.some(({ name }) => name === BACKGROUND_WORK_ENDED);

/** What a run reports to the window, in order. "done" comes last; only further messages and the way of its edits follow it. */
export type RunEvent = { runId: string } & (
  | { type: 'started'; orgId: string; chatId: string }
  /** The step's whole current state; the same id comes again at each change. */
  | { type: 'tool'; tool: ToolActivityStep }
  /** The whole reply so far. */
  | { type: 'text'; text: string }
  /** The running total of the reply. */
  | { type: 'usage'; usage: TokenUsage }
  | { type: 'warning'; message: string }
  | { type: 'error'; message: string }
  /** Null withdraws every open request of the run. */
  | { type: 'provider-request'; request: ProviderRequest | null }
  | { type: 'app-action'; appAction: AppAction }
  /** The AI has said something by itself after this reply. */
  | { type: 'message'; orgId: string; chatId: string; message: UnaskedMessage }
  | { type: 'edits'; orgId: string; chatId: string; edits: EditsState }
  | {
      type: 'done';
      text: string;
      canceled: boolean;
      /** Absent when the reply could not be saved. */
      savedMessageId?: string;
      /** Its later name where it waits on this computer for the cloud. */
      keptMessageId?: string;
      images: { name: string; path: string }[];
    }
);

/** Whether the cloud has what the agent wrote; told only where it takes a while. Why it refuses them is said elsewhere. */
export type EditsState = 'on their way' | 'arrived' | 'refused';

export interface UnaskedMessage {
  id: string;
  text: string;
  /** It was stopped, or failed, before it had said everything. */
  isCut: boolean;
  activity: ToolActivityStep[];
}

/** A reply that is running now, as a window that joins it later gets it. */
export interface RunSnapshot {
  runId: string;
  /** The message that is being answered, once it is known. */
  messageId: string | null;
  text: string;
  startedAt: number;
  usage?: TokenUsage;
  activity: ToolActivityStep[];
}

export interface LiveRun extends RunSnapshot {
  orgId: string;
  chatId: string;
}
