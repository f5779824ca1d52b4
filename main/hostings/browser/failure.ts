import { z } from 'zod';
import { cloudErrorMessage, didNotAnswer, notReached } from '../../../shared/errors/index.ts';
import { registrationExtensionUrl } from '../../../shared/extension-release.ts';
import { CloudRequestError, SafeToolError, safeToolMessage } from '../../base/errors/index.ts';
import { BrowserBridgeError } from '../../browser-bridge/index.ts';

const UNAVAILABLE =
  'Trellane could not read this hosting connection. Retry in a moment; if it keeps failing, reopen the hosting in Trellane.';

/** What the agent reads of a failure; nothing where only the tool itself has failed. */
export function browserFailureMessage(error: unknown): string | undefined {
  const known = safeToolMessage(error);
  if (known) return known;
  if (error instanceof BrowserBridgeError) return bridgeSentence(error);
  const isOfCloud =
    error instanceof CloudRequestError ||
    error instanceof SyntaxError ||
    [notReached, didNotAnswer].includes(cloudErrorMessage(error));
  return isOfCloud || error instanceof z.ZodError ? UNAVAILABLE : undefined;
}

function bridgeSentence({ failure, op, message }: BrowserBridgeError): string {
  switch (failure) {
    case 'not-connected':
      return `${
        op === 'connect'
          ? message
          : 'Browser Bridge is not connected. Open it from Chrome’s toolbar and enable its browser connection, then start again.'
      } A Chrome without Browser Bridge gets it at ${registrationExtensionUrl}.`;
    case 'closed':
      return 'The browser connection closed. Start the hosting browser again.';
    case 'timeout':
      return op === 'cpanel-install'
        ? message
        : 'Chrome did not answer in time. Start the hosting browser again.';
    case 'invalid-request':
      return 'Trellane could not send this step to Chrome. Start the hosting browser again.';
    case 'refused':
      return refusalOf(op);
    default:
      return failure satisfies never;
  }
}

function refusalOf(op: string): string {
  if (op === 'begin')
    return 'Browser Bridge did not open GoDaddy for this conversation. Close any GoDaddy tab Trellane opened earlier, stop the browser connection in Trellane and start again.';
  if (op.startsWith('page-'))
    return 'The GoDaddy page changed or is still loading. Observe it again before choosing a control.';
  if (op.startsWith('cpanel-'))
    return 'Browser Bridge could not read the cPanel page. Open the website’s cPanel in the GoDaddy tab, then retry.';
  return 'Browser Bridge could not complete this step. Start the hosting browser again.';
}

/** Says where a tool call has failed. Nothing of a page, a key or a token is in it. */
export function logFailure(operation: string, step: string, error: unknown) {
  const detail: Record<string, unknown> = {
    error: error instanceof Error ? error.constructor.name : typeof error,
  };
  if (error instanceof BrowserBridgeError) {
    const { failure, op, retryable } = error;
    Object.assign(detail, { failure, op, retryable });
  }
  if (error instanceof CloudRequestError) {
    const { status, code, reference } = error;
    Object.assign(detail, { status, code, reference });
  }
  if (error instanceof z.ZodError)
    detail.issues = error.issues.slice(0, 5).map(({ path, code }) => `${path.join('.')}:${code}`);
  console.error(`[trellane:hosting-browser] ${operation} failed at ${step}`, detail);
}

export const refuse = (sentence: string): never => {
  throw new SafeToolError(sentence);
};
