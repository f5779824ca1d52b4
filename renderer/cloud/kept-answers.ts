import { ApiError } from './api-error.ts';

/**
 * The last answer of each path, so that a screen shows at once what has been read before. They belong to one
 * person, workspace and session, lie in memory only, and all go together.
 */
const answers = new Map<string, unknown>();

export const keptAnswer = (path: string) => answers.get(path);
export const keepAnswer = (path: string, value: unknown) => void answers.set(path, value);
export const forgetAnswers = () => answers.clear();

const REFUSALS: (number | undefined)[] = [401, 403, 404];

/** Whether the cloud refused the path itself: then nothing that it once answered may be shown any more. */
export function forgetRefused(path: string, failure: unknown): boolean {
  const isRefused = failure instanceof ApiError && REFUSALS.includes(failure.status);
  if (isRefused) answers.delete(path);
  return isRefused;
}

/** What was answered before, as far as it may still be shown after the failure. */
export const answerAfter = (path: string, failure: unknown) =>
  forgetRefused(path, failure) ? undefined : answers.get(path);
