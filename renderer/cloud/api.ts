import {
  type AnswerOf,
  type CloudRequest,
  filled,
  type InputOf,
} from '../../shared/cloud/index.ts';
import { forgetAnswers } from './answers.ts';
import { isOutdated, needsGitHubSignIn, sessionHasEnded } from './api-error.ts';
import { ApiReads } from './api-reads.ts';
import { apiRequest } from './api-request.ts';
import { onReturn, service } from './service.ts';

/** Raised on the window when the service needs the person to sign in to GitHub again. */
export const githubSignInEvent = 'trellane:github-sign-in';

/** Raised on the window when the service no longer knows the session that it asks with. */
export const sessionEndedEvent = 'trellane:session-ended';

/** Raised on the window when the service has refused a change of what somebody else has changed meanwhile. */
export const outdatedEvent = 'trellane:outdated';

const ACCOUNT_PATHS = '/api/account/';

const reads = new ApiReads();
const accountReads = new ApiReads();
let accountGeneration = 0;

// What still waits for its answer when the service is back may never get one.
onReturn(() => {
  reads.changed();
  accountReads.changed();
});

/** Every cloud request of the window. Reads in flight are repeated after a successful write. */
export function api(path: string, method = 'GET', body?: unknown): Promise<unknown> {
  return noticingSignIn(path, () =>
    method === 'GET' ? reads.current(path, () => service.read(path)) : write(path, method, body),
  );
}

/** Sends a request of the cloud service's table: `ask(chatRequests.rename, { org, chat, body })`. */
export function ask<Row extends CloudRequest>(row: Row, input: InputOf<Row>) {
  const { path, method, body } = filled(row, input);
  return api(path, method, body) as Promise<AnswerOf<Row>>;
}

/** Reads what belongs to the person rather than to a workspace: no change of the workspace ends it. */
export function accountApi<Row extends CloudRequest>(row: Row, input: InputOf<Row>) {
  const { path } = filled(row, input);
  const read = () => accountReads.current(path, () => service.read(path));
  return noticingSignIn(path, read) as Promise<AnswerOf<Row>>;
}

/** For a change of person, workspace or session: what was asked before is never delivered, nor shown again. */
export function invalidateApiReads() {
  reads.invalidate();
  forgetAnswers();
}

export function invalidateAccountApiReads() {
  accountGeneration++;
  accountReads.invalidate();
}

async function write(path: string, method: string, body: unknown) {
  const answer = await apiRequest(path, method, body);
  reads.changed();
  if (path.startsWith(ACCOUNT_PATHS)) accountReads.changed();
  return answer;
}

async function noticingSignIn(path: string, call: () => Promise<unknown>) {
  const generation = accountGeneration;
  try {
    return await call();
  } catch (error) {
    if (generation !== accountGeneration) throw error;
    if (sessionHasEnded(error)) window.dispatchEvent(new CustomEvent(sessionEndedEvent));
    if (isOutdated(error)) window.dispatchEvent(new CustomEvent(outdatedEvent));
    if (needsGitHubSignIn(error)) {
      const orgId = path.split('/')[3];
      window.dispatchEvent(new CustomEvent(githubSignInEvent, { detail: { orgId } }));
    }
    throw error;
  }
}
