import type { AccountEnding } from '../../../shared/cloud/index.ts';
import type { AiSelection, ProviderStatus, TokenUsage } from '../../../shared/runs/index.ts';
import type { ToolGroup } from '../tool-group/index.ts';

/** An image for the model: its label stands in front of it. */
export interface ProviderImage {
  label: string;
  /** A PNG. */
  dataUrl: string;
  /** The source of a picture that was drawn from an SVG file. */
  svgSource?: string;
}

/** Ties a turn to the AI tool's own memory of a conversation. */
export interface SessionDescriptor {
  /** Another key means another session: it stands for everything that must not change in between. */
  key: string;
  orgId: string;
  chatId: string;
  /**
   * The session goes on only when its last turn was saved under this id. The empty text of a chat's first
   * message counts as given.
   */
  previousMessageId?: string;
  /** The id under which this turn's reply is saved. */
  nextMessageId?: string;
  /** Sent in place of `prompt` when the tool still remembers the conversation. */
  promptWhenContinued: string;
}

/** One turn of an AI tool, whoever starts it. */
export interface ProviderRunOptions {
  selection: AiSelection;
  /** The tool's state, where the caller has just asked for it: each question starts the tool once more. */
  tool?: ProviderStatus;
  /** Selects the composed instructions; absent counts as a conversation. */
  mode?: string;
  /** The tool's working folder; made when it is missing. */
  cwd: string;
  prompt: string;
  images?: ProviderImage[];
  /** The images that go with `promptWhenContinued`. */
  continuedImages?: ProviderImage[];
  /** The caller's own instructions, after the composed ones. */
  instructions?: string;
  /** Stands in place of the composed instructions. */
  nativeContext?: string;
  tools?: ToolGroup;
  session?: SessionDescriptor;
  /** Aborting it stops the turn. */
  signal: AbortSignal;
  onEvent(event: ProviderEvent): void;
  /** Answers the tool's questions and requests for permission; without it they are refused. */
  onInteraction?(method: string, params: unknown): Promise<unknown>;
  /** Gets what the AI tool says by itself after this turn, when work that it has left in the background ends. */
  onBackgroundWork?(said: BackgroundWords): void;
}

export interface BackgroundWords {
  /** To be saved under: the session goes on after this message, too. */
  id: string;
  text: string;
  /** It was stopped, or failed, before it had said everything. */
  isCut: boolean;
}

/** Why an AI can do nothing at present, whatever it is asked. */
export interface Hold {
  /** Its account is at its limit until then. */
  limitedUntil?: number;
  /** That limit is of this model alone. */
  ofModel?: boolean;
  /** Of its account. Its person has to mend that. */
  ended?: AccountEnding;
}

export type ProviderEvent =
  /** The whole reply so far. */
  | { type: 'text'; text: string }
  /** This turn's totals so far; sent only when they changed. */
  | { type: 'usage'; usage: TokenUsage }
  /** A tool call or hook of the AI tool itself, under the tool's own id, which comes again at its end. */
  | { type: 'activity'; id: string; name: string; state: 'running' | 'complete' | 'failed' }
  | { type: 'image'; id: string; dataUrl: string }
  | { type: 'warning'; message: string }
  /** One sentence for the person; "done" always follows. Their account may lack the model, which helps no other turn. */
  | ({ type: 'error'; message: string; lacksModel?: boolean } & Hold)
  /** The last event of a started turn, sent once; `canceled` for a stopped and for a failed turn. */
  | { type: 'done'; text: string; canceled: boolean };

/**
 * Starts a turn and answers with what stops it, once the AI tool runs and has the prompt. A turn that
 * cannot start sends no event and fails with one sentence for the person.
 */
export type StartTurn = (options: ProviderRunOptions) => Promise<() => void>;

/** An AI tool, as everything that runs turns sees it: Claude Code and Codex can stand for each other. */
export interface ProviderAdapter {
  startTurn: StartTurn;
  /** Fails only when the signal cancels it; every other problem is told by the label. */
  status(signal?: AbortSignal): Promise<ProviderStatus>;
  /** Signs the person in to their own account, by the tool's own way through the browser. */
  signIn(signal: AbortSignal): Promise<void>;
  signOut(): Promise<void>;
}
