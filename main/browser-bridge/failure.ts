type BridgeFailure = 'refused' | 'closed' | 'timeout' | 'not-connected' | 'invalid-request';

const SENTENCES: Record<BridgeFailure, string> = {
  refused:
    'The browser connection stopped or could not verify the hosting step. Return to Trellane and retry.',
  closed: 'Browser connection closed. Start again in Trellane.',
  timeout:
    'The browser did not finish the hosting step. Prepared access may already be installed; retry with the same grant.',
  'not-connected': 'Open the Brightfen extension and connect to Trellane.',
  'invalid-request': 'Invalid browser request',
};

/** A step in the person's browser that did not succeed. */
export class BrowserBridgeError extends Error {
  override name = 'BrowserBridgeError';
  readonly failure: BridgeFailure;
  /** What was asked of the browser, or "connect" for the wait until the extension is there. */
  readonly op: string;
  /** Whether the extension expects the same request to succeed a little later. */
  readonly retryable: boolean;

  constructor(
    failure: BridgeFailure,
    op: string,
    { message = SENTENCES[failure], retryable = false } = {},
  ) {
    super(message);
    this.failure = failure;
    this.op = op;
    this.retryable = retryable;
  }
}

/** Whether the same request may succeed a little later. */
export const isRetryable = (error: unknown): boolean =>
  error instanceof BrowserBridgeError && error.retryable;

/** Whether a press has come through; not where the page has moved on at that very moment. */
export async function wasDone(press: Promise<unknown>): Promise<boolean> {
  try {
    await press;
    return true;
  } catch (error) {
    if (isRetryable(error)) return false;
    throw error;
  }
}
