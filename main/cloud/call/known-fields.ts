import type { z } from 'zod';

type Issue = z.core.$ZodIssue;

/**
 * Reads an answer in the form that this app knows. A newer service may say more: fields that a strict form refuses are
 * left out.
 */
export function readKnown<Form extends z.ZodType>(form: Form, answer: unknown) {
  let read = form.safeParse(answer);
  if (read.success) return read;
  const known = structuredClone(answer);
  while (!read.success && leaveOut(known, read.error.issues)) read = form.safeParse(known);
  return read;
}

/** Answers false where more is wrong than unknown fields. */
function leaveOut(answer: unknown, issues: readonly Issue[]): boolean {
  return issues.length > 0 && issues.every((issue) => leaveOutOf(answer, issue));
}

function leaveOutOf(answer: unknown, issue: Issue): boolean {
  const place = issue.path.reduce((part, name) => Object(part)[name], answer);
  if (issue.code === 'unrecognized_keys') {
    for (const key of issue.keys) delete Object(place)[key];
    return true;
  }
  if (issue.code !== 'invalid_union') return false;
  const nearest = issue.errors.find((way) => isOnlyMore(way));
  return nearest !== undefined && leaveOut(place, nearest);
}

const isOnlyMore = (issues: readonly Issue[]): boolean =>
  issues.length > 0 &&
  issues.every(
    (issue) =>
      issue.code === 'unrecognized_keys' ||
      (issue.code === 'invalid_union' && issue.errors.some((way) => isOnlyMore(way))),
  );
