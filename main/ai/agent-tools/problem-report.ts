import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import {
  accountRequests,
  type ProblemDetails,
  problemDetails,
  problemReportRequests,
} from '../../../shared/cloud/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { AgentToolOptions } from './options.ts';
import { defined, type Tool } from './tool.ts';

const definition = defined(
  'trellane_report_problem',
  'Prepares a private report of a failure of the app that cannot be overcome with what the person can do now. Before a report of your own accord, settle missing connections, repository choices and settings by the matching Brightfen procedure: waiting for a sign-in or a decision is normal setup, and a general error text that comes again is not enough. Choose the codes that fit, and fill the evidence in plain words, at most four short lines each, which the person reads before sending: never passwords, keys, tokens, whole transcripts or raw logs. Name the discovery that was stored for the problem, if any. Your classification is unverified and replaces no evidence. Nothing is e-mailed: a small card asks the person to press "Send report to developer". Do not print the report in the chat.',
  problemDetails,
);

/** Lets the agent prepare a report of a failure of the app. Only the person sends it. */
export const problemReportTool = (options: AgentToolOptions): Tool => ({
  definition,
  async run(args) {
    const details = problemDetails.safeParse(args).data;
    if (!details) return { prepared: false, sent: false, retryable: false, next: CORRECTION };
    const { signal, showStep } = options;
    const shown = { id: randomUUID(), name: 'Prepare problem report' };
    showStep({ ...shown, state: 'running' });
    try {
      const { id, impact } = await prepared(options, details);
      showStep({ ...shown, state: 'complete' });
      return { prepared: true, reportId: id, summary: impact, sent: false, next: READY };
    } catch (error) {
      const isSettled = codeOf(error) === 'publishing_repository_recovery';
      showStep({ ...shown, state: isSettled ? 'complete' : 'failed' });
      signal.throwIfAborted();
      if (isSettled) return { prepared: false, sent: false, next: RECOVER_REPOSITORY };
      const status = statusOf(error);
      return {
        prepared: false,
        sent: false,
        retryable: isPassing(error),
        ...(status && { status }),
        next: (status && REFUSED[status]) ?? UNCONFIRMED,
      };
    }
  },
});

const LONGEST_WAIT = 5000;

/** Tries once more when the failure is one that passes. Sent twice, the same details are one report. */
async function prepared(options: AgentToolOptions, details: ProblemDetails) {
  try {
    return await prepare(options, details);
  } catch (error) {
    const pause = (error instanceof CloudRequestError && error.retryAfterMs) || 500;
    if (!isPassing(error) || pause > LONGEST_WAIT) throw error;
    await wait(pause, undefined, { signal: options.signal });
    return prepare(options, details);
  }
}

async function prepare(
  { api, userId, chatId, incidentId }: AgentToolOptions,
  details: ProblemDetails,
) {
  const { user } = await ask(api, accountRequests.me, {});
  if (user?.id !== userId) throw new CloudRequestError('The signed-in account changed.', 401);
  const body = { incidentId, details };
  return (await ask(api, problemReportRequests.prepare, { chat: chatId, body })).report;
}

const statusOf = (error: unknown) =>
  error instanceof CloudRequestError ? error.status : undefined;
const codeOf = (error: unknown) => (error instanceof CloudRequestError ? error.code : undefined);
const isPassing = (error: unknown) => {
  const status = statusOf(error);
  return !status || status === 429 || status >= 500;
};

const CORRECTION =
  'Use only the operation, failure and recovery codes listed in this tool schema. Keep evidence to a few plain lines each (observed up to 600 characters, expected up to 300, error up to 600) without passwords, keys, tokens or raw logs; discoveryId must be the stored discovery id. Correct the arguments and try again.';
const READY =
  'The user can send the report using the small report card. Do not claim it was sent or print the technical report.';
const RECOVER_REPOSITORY =
  'Read trellane_github status and the brightfen-git guide. Recover account access or the website repository in this chat, verify the binding and resume Publishing. Only if the person explicitly asks for support, they can reply /report to request a draft.';
const REFUSED: Partial<Record<number, string>> = {
  401: 'Sign in with the account that started this conversation before preparing a report. Nothing was sent.',
  403: 'Trellane refused permission to prepare this report. Contact us in the account menu is available separately. Nothing was sent.',
  404: 'This saved conversation or the message that triggered the report is unavailable. Contact us in the account menu is available separately. Nothing was sent.',
};
const UNCONFIRMED =
  'Report preparation could not be confirmed. This is separate from the original operation failure. No email was sent. A saved report card may still appear; use it if present. Do not loop retries or repeat the failed website operation. Retry report preparation later in this conversation.';
