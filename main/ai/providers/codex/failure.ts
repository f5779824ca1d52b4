import { isObject } from '../../../../shared/parsed.ts';
import { AT_LIMIT, ENDED, NO_MODEL } from '../limits.ts';

const UNREACHABLE = 'Trellane could not reach ChatGPT. Check your connection, then resume.';
const FAILURES: Readonly<Record<string, string>> = {
  usageLimitExceeded: AT_LIMIT.codexPlan,
  rateLimitExceeded: AT_LIMIT.codexNow,
  sessionBudgetExceeded:
    'This ChatGPT session reached its budget. Choose another model or resume later.',
  contextWindowExceeded:
    'The work became too long for this ChatGPT model. Choose a model with a larger context, then resume.',
  serverOverloaded: 'ChatGPT is overloaded right now. Wait a few minutes, then resume.',
  internalServerError: 'ChatGPT had a server error. Resume to try again.',
  unauthorized: ENDED.codexLogin,
  modelNotFound: NO_MODEL.codex,
  responseStreamDisconnected: 'The connection to ChatGPT dropped. Resume to try again.',
  responseStreamConnectionFailed: UNREACHABLE,
  httpConnectionFailed: UNREACHABLE,
  responseTooManyFailedAttempts: 'ChatGPT failed several times in a row. Resume later.',
};

/** What the person reads of a failed turn. Codex names the reason by a word, or by a record under that word. */
export function codexTurnFailure(error: unknown): string {
  const info = isObject(error) ? error.codexErrorInfo : undefined;
  const code = isObject(info) ? Object.keys(info)[0] : info;
  return (
    (typeof code === 'string' && Object.hasOwn(FAILURES, code) && FAILURES[code]) ||
    'ChatGPT could not finish this response. Check your account or select another model.'
  );
}
