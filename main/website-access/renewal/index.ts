import { isFinalRefusal } from '../../base/errors/index.ts';

export const RENEWAL_GRACE_MS = 8 * 60_000;
const INTERVAL = 60_000;
const TAIL = ' Work stopped; inspect any unfinished change before retrying.';

/** Whether a failed renewal ends the work, and what the person is told then. Only waking time counts. */
export function renewalOutcome(
  error: unknown,
  lastRenewedAt: number,
  now: number,
): { end: false } | { end: true; message: string } {
  const definitive = isFinalRefusal(error);
  if (!definitive && now - lastRenewedAt < RENEWAL_GRACE_MS) return { end: false };
  const text = error instanceof Error ? error.message.replace(/\s+/g, ' ').trim() : '';
  const reason = definitive
    ? text.slice(0, 300) || 'The saved website connection is no longer authorized.'
    : "Trellane could not reach its cloud service to keep this response's website access active.";
  return { end: true, message: reason + TAIL };
}

/** Renews an access to a website every minute, until it is stopped, the signal fires or the access is lost. */
export function keepProjectRunAlive(options: {
  renew: () => Promise<unknown>;
  signal: AbortSignal;
  lost: (message: string) => void;
}): () => void {
  const { renew, signal, lost } = options;
  let stopped = false;
  let renewing = false;
  /** Counted by the timer, which stands still while the computer sleeps. */
  let awake = 0;
  let lastRenewedAt = 0;

  const timer = setInterval(async () => {
    awake += INTERVAL;
    if (renewing) return;
    renewing = true;
    try {
      await renew();
      lastRenewedAt = awake;
    } catch (error) {
      const outcome = stopped
        ? { end: false as const }
        : renewalOutcome(error, lastRenewedAt, awake);
      if (outcome.end) {
        stop();
        lost(outcome.message);
      }
    } finally {
      renewing = false;
    }
  }, INTERVAL).unref();

  function stop() {
    stopped = true;
    clearInterval(timer);
    signal.removeEventListener('abort', stop);
  }
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();
  return stop;
}
