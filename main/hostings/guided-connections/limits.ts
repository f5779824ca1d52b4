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
