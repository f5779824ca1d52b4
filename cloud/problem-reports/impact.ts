/*
 * Turns the codes of a problem report into two plain sentences, by putting one phrase for each
 * code into a fixed frame.
 */
import type { ProblemDetails } from '../../shared/cloud/index.ts';

/**
 * Each phrase has to fit after "could not finish". The wording is part of the version that
 * prepareReport hashes, so with a changed phrase the same details become a new draft.
 */
const OPERATIONS: Record<ProblemDetails['operation'], string> = {
  account: 'something with your account',
  workspace: 'something in your workspace',
  hosting: 'work on a hosting',
  website: 'work on a website',
  chat: 'something in a conversation',
  task: 'work on an Action',
  skill: 'work with a skill',
  connector: 'work with a connector',
  other: 'what you asked for',
};
const FAILURES: Record<ProblemDetails['failure'], string> = {
  unavailable: 'a part of the app was not available',
  'access-denied': 'the app was refused access that you have',
  timeout: 'the app waited too long for an answer',
  network: 'the app’s connection failed',
  'invalid-state': 'the app’s own records did not fit together',
  unexpected: 'the app failed in an unexpected way',
};
/**
 * Each one continues "The assistant", so it starts with a verb in the past tense.
 */
const RECOVERIES: Record<ProblemDetails['recovery'][number], string> = {
  'checked-current-state': 'checked how things stand now',
  'retried-safe-read': 'tried again to read what it needed',
  'checked-configuration': 'checked the settings',
  'recovery-unavailable': 'found no way around it',
  'write-status-uncertain': 'could not tell whether a change was saved',
};

/** What the person reads of a report first. */
export function impactOf({ operation, failure, recovery }: ProblemDetails): string {
  const done = recovery.map((code) => RECOVERIES[code]);
  // Taken off a fresh array, so the report's own list stays whole. Three steps become "a, b and
  // c", two "a and b", one just "a".
  const last = done.pop();
  const tried = done.length ? `${done.join(', ')} and ${last}` : last;
  return `Trellane could not finish ${OPERATIONS[operation]}: ${FAILURES[failure]}. The assistant ${tried}.`;
}
