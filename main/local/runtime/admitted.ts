import { withSignals } from '../../base/time-limit/index.ts';
import type { Admit } from '../app/index.ts';

/**
 * Runs work whose signal also fires as soon as the right to go on is gone, and then fails with the refusal, whatever
 * the work has come to. The right is asked for every second.
 */
export async function whileAdmitted<Result>(
  admit: Admit,
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const revoked = new AbortController();
  let asking: Promise<void> | undefined;
  const timer = setInterval(() => {
    asking ??= admit()
      .catch((error) => revoked.abort(error))
      .finally(() => {
        asking = undefined;
      });
  }, 1_000).unref();
  try {
    return await withSignals([signal, revoked.signal], work);
  } finally {
    clearInterval(timer);
    await asking;
    revoked.signal.throwIfAborted();
  }
}
