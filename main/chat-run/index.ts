import type { ProviderRequest, RunEvent, RunInput, RunSnapshot } from '../../shared/runs/index.ts';
import { type ChatRunOptions, runChat } from './run.ts';
import { createBackgroundUploads } from './uploads.ts';

type Push = (event: RunEvent) => void;

export interface ChatRunsOptions extends Omit<ChatRunOptions, 'keepInBackground'> {
  /** Whether the AI tool still waits for this answer. */
  providerRequestWaits: (id: string) => boolean;
}

/** The replies to saved conversations: starting one, and joining one that runs. */
export function createChatRuns(options: ChatRunsOptions) {
  const { state } = options;
  const uploads = createBackgroundUploads();
  /** What the AI tools have asked and nobody has answered yet, by run. */
  const questions = new Map<string, ProviderRequest[]>();

  function remember(event: RunEvent) {
    if (event.type === 'done') questions.delete(event.runId);
    if (event.type !== 'provider-request') return;
    const open = event.request ? [...(questions.get(event.runId) ?? []), event.request] : [];
    questions.set(event.runId, open);
  }

  return {
    run: (input: RunInput, push: Push) =>
      runChat({ ...options, keepInBackground: uploads.keep }, input, (event) => {
        remember(event);
        push(event);
      }),

    /** Answers what a window has missed of a running reply, and shows it the open questions again. */
    attach({ orgId, chatId }: { orgId: string; chatId: string }, push: Push): RunSnapshot | null {
      const live = state.activeChatRuns.get(`${orgId}:${chatId}`);
      if (!state.repositoryUser || !live) return null;
      const { runId, messageId, text, usage, activity } = live;
      for (const request of questions.get(runId) ?? [])
        if (options.providerRequestWaits(request.id))
          push({ runId, type: 'provider-request', request });
      return {
        runId,
        messageId,
        text,
        ...(usage && { usage }),
        activity: structuredClone(activity),
      };
    },

    stopUploads: uploads.stop,
  };
}
