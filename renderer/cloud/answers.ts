import { ApiError } from './api-error.ts';

/** What the cloud has answered to a path, and why it can't be read anew at present. */
type Outcome = { value?: unknown; error?: string };

/**
 * The last answer of each path, for all who show it: a screen shows at once what has been read before. They lie in memory
 * only, and those of a workspace, like those of an account, go together.
 */
const outcomes = new Map<string, Outcome>();
const viewers = new Map<string, Set<() => void>>();
const nothing: Outcome = {};

export const outcomeOf = (path: string) => outcomes.get(path) ?? nothing;

export function keepOutcome(path: string, outcome: Outcome) {
  outcomes.set(path, outcome);
  for (const draw of viewers.get(path) ?? []) draw();
}

/** Calls back when the outcome changes. What is shown nowhere any more begins without its failure the next time. */
export function watchOutcome(path: string, draw: () => void) {
  const watching = viewers.get(path) ?? new Set();
  viewers.set(path, watching.add(draw));
  return () => {
    watching.delete(draw);
    if (watching.size) return;
    viewers.delete(path);
    const { error, ...rest } = outcomeOf(path);
    if (error !== undefined) outcomes.set(path, rest);
  };
}

/** The paths that are on screen. */
export const shownPaths = () => [...viewers.keys()];

export const keptAnswer = (path: string) => outcomeOf(path).value;
export const keepAnswer = (path: string, value: unknown) => keepOutcome(path, { value });

export function forgetAnswers(isConcerned: (path: string) => boolean) {
  for (const path of [...outcomes.keys()]) if (isConcerned(path)) outcomes.delete(path);
}

const REFUSALS: (number | undefined)[] = [401, 403, 404];

/** What was answered before, as far as it may still be shown after the failure: nothing if the path itself is refused. */
export function answerAfter(path: string, failure: unknown) {
  if (failure instanceof ApiError && REFUSALS.includes(failure.status)) outcomes.delete(path);
  return keptAnswer(path);
}
