export const SESSION_RETRY_MS = 15_000;

/**
 * Asks who is signed in. Checks may overlap: only the one started last applies its outcome, or the
 * failure in its place.
 */
export function createSessionCheck<Outcome>(
  run: () => Promise<Outcome>,
  apply: (outcome: Outcome | undefined, failure?: unknown) => void,
  onFinished: () => void = () => {},
) {
  let last = 0;
  let waiting = 0;

  async function check() {
    const own = ++last;
    waiting++;
    let failure: unknown;
    const outcome = await run().catch((reason: unknown) => {
      failure = reason;
      return undefined;
    });
    waiting--;
    if (own === last) apply(outcome, failure);
    onFinished();
  }

  return {
    check,
    /** Starts a check only while none is waiting. */
    retry: () => (waiting === 0 ? check() : Promise.resolve()),
  };
}

/** While the window is seen: tries again from time to time, when the network is back, and on focus. */
export function retryWhileSignedOut(
  retry: () => void,
  target: Pick<Window, 'addEventListener' | 'removeEventListener'>,
  visible: () => boolean,
  every = SESSION_RETRY_MS,
): () => void {
  const tryAgain = () => {
    if (visible()) retry();
  };
  const timer = setInterval(tryAgain, every);
  target.addEventListener('online', tryAgain);
  target.addEventListener('focus', tryAgain);
  return () => {
    clearInterval(timer);
    target.removeEventListener('online', tryAgain);
    target.removeEventListener('focus', tryAgain);
  };
}
