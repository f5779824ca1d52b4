import {
  type AnswerOf,
  accountRequests,
  type CloudRequest,
  filled,
  type InputOf,
} from '../../shared/cloud/index.ts';
import { forgetAnswers, keepAnswer, keptAnswer } from './answers.ts';
import { ApiError, isOutdated, needsGitHubSignIn, sessionHasEnded } from './api-error.ts';
import { ApiReads } from './api-reads.ts';
import { apiRequest } from './api-request.ts';
import { onReturn, service } from './service.ts';

/** Raised on the window when the service no longer knows the session that it asks with. */
export const sessionEndedEvent = 'trellane:session-ended';

/** Raised on the window when the service has refused a change of what somebody else has changed meanwhile. */
export const outdatedEvent = 'trellane:outdated';

/** What belongs to the person rather than to a workspace. */
const isOfAccount = (path: string) => path.startsWith('/api/account/');
const isOfWorkspace = (path: string) => !isOfAccount(path);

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
  if (method !== 'GET') return noticingSignIn(() => write(path, method, body));
  const owner = isOfAccount(path) ? accountReads : reads;
  return noticingSignIn(() => owner.current(path, () => service.read(path)));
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
  return noticingSignIn(read) as Promise<AnswerOf<Row>>;
}

/** For a change of person, workspace or session: what was asked before is never delivered, nor shown again. */
export function invalidateApiReads() {
  reads.invalidate();
  forgetAnswers(isOfWorkspace);
}

export function invalidateAccountApiReads() {
  accountGeneration++;
  accountReads.invalidate();
  forgetAnswers(isOfAccount);
}

async function write(path: string, method: string, body: unknown) {
  const answer = await apiRequest(path, method, body);
  reads.changed();
  if (isOfAccount(path)) accountReads.changed();
  return answer;
}

/** Whoever begins something that is sent later asks so then: it would go out in the name of whoever is signed in by now. */
export function asPersonNow(): { isHere: () => boolean } {
  const generation = accountGeneration;
  return { isHere: () => generation === accountGeneration };
}

async function noticingSignIn(call: () => Promise<unknown>) {
  const person = asPersonNow();
  try {
    const answer = await call();
    // What was to follow it would be done in the next person's name.
    if (!person.isHere()) throw new ApiError('The signed-in account changed.');
    return answer;
  } catch (error) {
    if (!person.isHere()) throw error;
    if (sessionHasEnded(error)) window.dispatchEvent(new CustomEvent(sessionEndedEvent));
    if (isOutdated(error)) window.dispatchEvent(new CustomEvent(outdatedEvent));
    if (needsGitHubSignIn(error)) gitHubIsLost();
    throw error;
  }
}

/** The service has just refused for want of it. */
function gitHubIsLost() {
  // What is being read of it may still say otherwise.
  accountReads.changed();
  const { path } = filled(accountRequests.gitHubConnection, {});
  keepAnswer(path, { ...(keptAnswer(path) as object), connected: false, login: '' });
}
