import { withTimeLimit } from '../../base/time-limit/index.ts';

const LONGEST_RUN = 15 * 60_000;

/**
 * Runs work whose signal ends with the person's stop, after a quarter of an hour, or as soon as the work itself says
 * that the browser is lost.
 */
export async function withRunLimits<Result>(
  stopped: AbortSignal,
  work: (signal: AbortSignal, lost: () => void) => Promise<Result>,
): Promise<Result> {
  const ending = new AbortController();
  const stop = () => ending.abort(stopped.reason);
  if (stopped.aborted) stop();
  stopped.addEventListener('abort', stop, { once: true });
  try {
    return await withTimeLimit(LONGEST_RUN, ending.signal, (signal) =>
      work(signal, () => ending.abort(new Error('The browser connection was lost.'))),
    );
  } finally {
    stopped.removeEventListener('abort', stop);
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
