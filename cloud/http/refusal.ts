import {
  ASK_FIRST,
  CHANGED_ELSEWHERE,
  type PermissionQuestion,
  UNKNOWN_REQUEST,
} from '../../shared/cloud/index.ts';

/** 401 stands for a missing session alone: callers forget the person's sign-in on it. */
type Status = 400 | 401 | 403 | 404 | 409 | 413 | 429 | 503;

/** Ends a request with one complete sentence for the person. */
export class Refusal extends Error {
  readonly status: Status;
  /** A word that callers act on. */
  readonly code: string | undefined;

  constructor(status: Status, sentence: string, code?: string) {
    super(sentence);
    this.status = status;
    this.code = code;
  }
}

/** A refusal that holds until something changes. Whoever is only busy or silent for a moment has answered nothing. */
export const isAnswer = (error: unknown): error is Refusal =>
  error instanceof Refusal && error.status !== 503;

/** The person has to be asked before the same request may pass. */
export class AskFirst extends Refusal {
  readonly questions: readonly PermissionQuestion[];

  constructor(questions: readonly PermissionQuestion[]) {
    super(409, 'The person has to allow this first.', ASK_FIRST);
    this.questions = questions;
  }
}

export const notFound = (what: string, code?: string) =>
  new Refusal(404, `This ${what} is not available. It may have been removed.`, code);

/** What only a newer service has; of the apps' requests, none is ever taken away. */
export const unknownRequest = () =>
  new Refusal(
    404,
    'The service is older than this app, and has to be updated before it can do this.',
    UNKNOWN_REQUEST,
  );

/** The record was changed elsewhere since the caller read it. */
export const changedElsewhere = (what: string) =>
  new Refusal(
    409,
    `This ${what} was changed elsewhere. Reload it and try again.`,
    CHANGED_ELSEWHERE,
  );

/** An agent made one id for two operations. */
export const requestReused = () =>
  new Refusal(
    409,
    'This requestId was used for something else. Make a new one for another operation.',
    'request_reused',
  );
