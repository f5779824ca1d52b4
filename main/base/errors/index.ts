/** An answer of the cloud service outside 2xx, or a refusal that has to travel exactly like one. */
export class CloudRequestError extends Error {
  readonly status: number;
  /** Id of the cloud's own record of the failure. */
  readonly reference: string | undefined;
  readonly retryAfterMs: number | undefined;
  /** The cloud's machine word for the failure, such as "revision_conflict". */
  readonly code: string | undefined;
  /** What the person has to be asked before the same request may pass. */
  readonly questions: unknown;

  constructor(
    message: string,
    status: number,
    reference?: string,
    retryAfterMs?: number,
    code?: string,
    questions?: unknown,
  ) {
    super(message);
    this.status = status;
    this.reference = reference;
    this.retryAfterMs = retryAfterMs;
    this.code = code;
    this.questions = questions;
  }
}

/** Statuses that say "not now" rather than "no". */
const PASSING = [401, 408, 425, 429];

/** Whether the cloud has refused for good: sending the same again would change nothing. */
export const isFinalRefusal = (error: unknown): error is CloudRequestError =>
  error instanceof CloudRequestError && error.status < 500 && !PASSING.includes(error.status);

/** Its message is a whole sentence that the AI model and the person may read unchanged. */
export class SafeToolError extends Error {}

/** What was to go on with a website's workflow setup finds it finished or canceled. */
export class WorkflowSetupEnded extends SafeToolError {}

export class WebsiteRepositoryRequired extends SafeToolError {
  readonly code = 'website_repository_required';

  constructor() {
    super('Choose the GitHub repository for this website.');
  }
}

/** A website's source can't stand on this computer, or not in another folder, as long as it is as it is. */
export class SourceUnfit extends SafeToolError {}

/** The error's message where it may be shown unchanged; callers have a sentence of their own otherwise. */
export function safeToolMessage(error: unknown): string | undefined {
  if (error instanceof SafeToolError) return error.message;
  if (error instanceof CloudRequestError && error.status >= 400 && error.status < 500)
    return error.message;
}

/** Whether the system refused for one of these reasons, such as "ENOENT". */
export const hasCode = (error: unknown, ...codes: string[]): boolean =>
  error instanceof Error && 'code' in error && codes.includes(String(error.code));
