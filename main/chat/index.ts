import type { RunEvent, RunInput, RunSnapshot } from '../../shared/runs/index.ts';
import { createOpenQuestions } from '../ai/open-questions/index.ts';
import { createKeptReplies, type KeptRepliesOptions } from './kept-replies.ts';
import { createPermissions } from './permissions.ts';
import { type ChatRunOptions, runChat } from './run.ts';

type Push = (event: RunEvent) => void;

export interface ChatRunsOptions
  extends Omit<ChatRunOptions, 'keptReplies' | 'permissions' | 'questions' | 'images'>,
    Pick<KeptRepliesOptions, 'personalFolder'> {
  /** Whether the AI tool still waits for this answer. */
  providerRequestWaits: (id: string) => boolean;
}

/** The replies to saved conversations: starting one, and joining one that runs. */
export function createChatRuns(options: ChatRunsOptions) {
  const { state, session } = options;
  const keptReplies = createKeptReplies(options);
  const permissions = createPermissions(options.aiTools);
  const openQuestions = createOpenQuestions(options.providerRequestWaits);
  const questions = new Map<string, string>();
  const images = new WeakMap();

  return {
    run: (input: RunInput, push: Push) =>
      runChat({ ...options, keptReplies, permissions, questions, images }, input, (event) => {
        openQuestions.remember(event);
        push(event);
      }),

    /** Answers what a window has missed of a running reply, and shows it the open questions again. */
    attach({ orgId, chatId }: { orgId: string; chatId: string }, push: Push): RunSnapshot | null {
      const live = state.activeChatRuns.get(`${orgId}:${chatId}`);
      if (!session() || !live) return null;
      const { runId, messageId, text, startedAt, usage, activity } = live;
      openQuestions.showAgain(push, runId);
      return {
        runId,
        messageId,
        text,
        startedAt,
        ...(usage && { usage }),
        activity: structuredClone(activity),
      };
    },

    sendKeptReplies: keptReplies.sendKeptReplies,
    stopKeptReplies: keptReplies.stop,
    conversationWhole: keptReplies.conversationWhole,
  };
}
