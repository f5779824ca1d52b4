import type { ProviderRequest, RunEvent } from '../../../shared/runs/index.ts';

type Push = (event: RunEvent) => void;

/** How long a question may hold up other work. */
export const PATIENCE = 10 * 60_000;

export type OpenQuestions = ReturnType<typeof createOpenQuestions>;

/** What the AI tools have asked and nobody has answered yet, by run: for a window that is loaded anew. */
export function createOpenQuestions(
  /** Whether the AI tool still waits for this answer. */
  waits: (id: string) => boolean,
) {
  const questions = new Map<string, { request: ProviderRequest; since: number }[]>();
  return {
    remember(event: RunEvent) {
      const { type, runId } = event;
      if (type === 'done' || (type === 'provider-request' && !event.request))
        questions.delete(runId);
      else if (type === 'provider-request' && event.request)
        questions.set(runId, [
          ...(questions.get(runId) ?? []),
          { request: event.request, since: Date.now() },
        ]);
    },
    /** Whether the run has waited for an answer for too long to hold up others. */
    isLeft: (runId: string) =>
      questions
        .get(runId)
        ?.some(({ request, since }) => Date.now() - since >= PATIENCE && waits(request.id)) ??
      false,
    /** Those of one run, or all. A window that shows them already takes no notice. */
    showAgain(push: Push, only?: string) {
      for (const [runId, requests] of questions)
        if (runId === (only ?? runId))
          for (const { request } of requests)
            if (waits(request.id)) push({ runId, type: 'provider-request', request });
    },
  };
}
