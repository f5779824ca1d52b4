import type { ChatImage, HandedOnFrom, ToolStep } from '../../../shared/cloud/index.ts';
import { isUnasked, type TokenUsage } from '../../../shared/runs/index.ts';

/** An image of a saved message, read from the cloud when it is shown. */
export type SavedImage = { name: string; path: string };

export type UserMessage = {
  role: 'user';
  id: string;
  text: string;
  /** Of a message written here; a saved one has `savedImages`. */
  images: readonly ChatImage[];
  savedImages: readonly SavedImage[];
  /** Absent for the person. */
  author?: string;
  /** Whether the worker of an Action has read it. */
  delivery?: string;
};

export type ReplyStatus =
  | { kind: 'running' }
  | { kind: 'complete' }
  | { kind: 'stopped' }
  /** A reply loaded from the cloud has its error among its steps. */
  | { kind: 'failed'; error?: string };

export type AssistantMessage = {
  role: 'assistant';
  id: string;
  text: string;
  status: ReplyStatus;
  activity: readonly ToolStep[];
  savedImages: readonly SavedImage[];
  /** Only of a reply that was written here. */
  startedAt?: number;
  endedAt?: number;
  usage?: TokenUsage;
  warning?: string;
  savedMessageId?: string;
  /** It answers nobody here: an agent wrote it in another conversation. */
  handedOnFrom?: HandedOnFrom;
  /** Its name in the cloud once it is there: until then it is kept on this computer. */
  keptMessageId?: string;
};

export type ThreadMessage = UserMessage | AssistantMessage;

/** The last message that is a question or its reply. */
export const lastOfTalk = (messages: readonly ThreadMessage[]) =>
  messages.findLast((message) => message.role === 'user' || !isUnasked(message.activity));

/** Whether the last reply was stopped or has failed. */
export function endedEarly(messages: readonly ThreadMessage[]): boolean {
  const last = lastOfTalk(messages);
  return last?.role === 'assistant' && ['stopped', 'failed'].includes(last.status.kind);
}

/** What the message is called in the cloud; a reply that is being written here has its own name until then. */
export const savedIdOf = (message: ThreadMessage) =>
  message.role === 'assistant'
    ? (message.savedMessageId ?? message.keptMessageId ?? message.id)
    : message.id;

/** What the running reply has become; absent fields stay as they are. */
export type ReplyUpdate = Partial<
  Pick<
    AssistantMessage,
    | 'text'
    | 'startedAt'
    | 'activity'
    | 'usage'
    | 'warning'
    | 'savedMessageId'
    | 'keptMessageId'
    | 'savedImages'
  >
>;

export type ReplyOutcome = Exclude<ReplyStatus, { kind: 'running' }>;

/** The conversation's reply had ended before it could be joined; it is among the saved messages. */
export class ResponseEnded extends Error {}
