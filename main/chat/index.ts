import type { EditsState, RunEvent, RunInput, RunSnapshot } from '../../shared/runs/index.ts';
import { createPermissions } from '../ai/agent-tools/index.ts';
import { createOpenQuestions } from '../ai/open-questions/index.ts';
import { createCentralDocuments } from './central-document.ts';
import { createKeptReplies, type KeptRepliesOptions } from './kept-replies.ts';
import { type ChatRunOptions, runChat } from './run.ts';

export type { CloneReplies } from './run.ts';

type Push = (event: RunEvent) => void;

export interface ChatRunsOptions
  extends Omit<
      ChatRunOptions,
      'keptReplies' | 'permissions' | 'questions' | 'centralDocuments' | 'images'
    >,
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
  const centralDocuments = createCentralDocuments();
  const images = new WeakMap();
  /** By conversation: what its agent has written and the cloud does not have yet. */
  const editsOnTheirWay = new Map<string, RunEvent>();

  function remember(event: RunEvent) {
    openQuestions.remember(event);
    if (event.type !== 'edits') return;
    const key = `${event.orgId}:${event.chatId}`;
    if (event.edits === 'on their way') editsOnTheirWay.set(key, event);
    else editsOnTheirWay.delete(key);
  }

  const pass = (push: Push) => (event: RunEvent) => {
    remember(event);
    push(event);
  };

  return {
    run: (input: RunInput, push: Push) =>
      runChat(
        { ...options, keptReplies, permissions, questions, centralDocuments, images },
        input,
        pass(push),
      ),

    /** How far the edits are that an earlier reply or an Action has made in this conversation's folder. */
    tellOfEdits: (
      { orgId, chatId }: { orgId: string; chatId: string },
      edits: EditsState,
      push: Push,
    ) => pass(push)({ runId: '', type: 'edits', orgId, chatId, edits }),

    /** Answers what a window has missed of a running reply, and tells it again of open questions and edits on their way. */
    attach({ orgId, chatId }: { orgId: string; chatId: string }, push: Push): RunSnapshot | null {
      if (!session()) return null;
      const key = `${orgId}:${chatId}`;
      const edits = editsOnTheirWay.get(key);
      if (edits) push(edits);
      const live = state.activeChatRuns.get(key);
      if (!live) return null;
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

    /** Whether it only waits for an answer that nobody gives. */
    isLeft: openQuestions.isLeft,

    sendKeptReplies: keptReplies.sendKeptReplies,
    stopKeptReplies: keptReplies.stop,
    conversationWhole: keptReplies.conversationWhole,
  };
}
