/** Runs work whose signal fires when the time is up, with a "TimeoutError", or when the caller cancels, with the caller's reason. */
export async function withTimeLimit<Result>(
  milliseconds: number,
  caller: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(timeIsUp()), milliseconds);
  try {
    return await withSignals([late.signal, caller], work);
  } finally {
    clearTimeout(timer);
  }
}

/** Waits a little; a signal that fires meanwhile ends the wait with its reason. */
export const pause = (milliseconds: number, signal: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    const end = () => {
      clearTimeout(timer);
      reject(signal.reason);
    };
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', end);
      resolve();
    }, milliseconds);
    if (signal.aborted) end();
    else signal.addEventListener('abort', end, { once: true });
  });

/** A signal that fires so long after another one, or after now where that one has fired before. */
export function laterThan(signal: AbortSignal, milliseconds: number): AbortSignal {
  const late = new AbortController();
  const wait = () => setTimeout(() => late.abort(timeIsUp()), milliseconds).unref();
  if (signal.aborted) wait();
  else signal.addEventListener('abort', wait, { once: true });
  return late.signal;
}

const timeIsUp = () => new DOMException('The time limit has passed.', 'TimeoutError');

/**
 * Runs work whose signal fires with the first of several, and with its reason. `AbortSignal.any` is no substitute: Node
 * can collect such a signal while an answer's body is still being read, and the work then never ends.
 */
export async function withSignals<Result>(
  signals: readonly (AbortSignal | undefined)[],
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const ending = new AbortController();
  const cancel = () => ending.abort(signals.find((signal) => signal?.aborted)?.reason);
  for (const signal of signals) signal?.addEventListener('abort', cancel, { once: true });
  if (signals.some((signal) => signal?.aborted)) cancel();
  try {
    return await work(ending.signal);
  } finally {
    for (const signal of signals) signal?.removeEventListener('abort', cancel);
  }
}
