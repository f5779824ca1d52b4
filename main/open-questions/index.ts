import type { ProviderRequest, RunEvent } from '../../shared/runs/index.ts';

type Push = (event: RunEvent) => void;

/** What the AI tools have asked and nobody has answered yet, by run: for a window that is loaded anew. */
export function createOpenQuestions(
  /** Whether the AI tool still waits for this answer. */
  waits: (id: string) => boolean,
) {
  const questions = new Map<string, ProviderRequest[]>();
  return {
    remember(event: RunEvent) {
      if (event.type === 'done') questions.delete(event.runId);
      if (event.type !== 'provider-request') return;
      const open = event.request ? [...(questions.get(event.runId) ?? []), event.request] : [];
      questions.set(event.runId, open);
    },
    /** A window that shows them already takes no notice. */
    showAgain(runId: string, push: Push) {
      for (const request of questions.get(runId) ?? [])
        if (waits(request.id)) push({ runId, type: 'provider-request', request });
    },
  };
}
