const USUAL_LIMIT = 5000;

/**
 * Runs preparation that a reply can do without: after a failure, or when the time is up, the answer is nothing.
 * Late work is told by its signal and not awaited. The caller's own cancellation is passed on.
 */
export async function optionalContext<Result>(
  work: (signal: AbortSignal) => Promise<Result>,
  signal?: AbortSignal,
  limit = USUAL_LIMIT,
): Promise<Result | undefined> {
  signal?.throwIfAborted();
  const ending = new AbortController();
  let cancel = () => {};
  let timer: NodeJS.Timeout | undefined;
  const canceled = new Promise<never>((_, reject) => {
    cancel = () => {
      ending.abort(signal?.reason);
      reject(signal?.reason);
    };
    signal?.addEventListener('abort', cancel, { once: true });
  });
  const late = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => {
      ending.abort(new Error('Optional context preparation timed out'));
      resolve(undefined);
    }, limit);
  });
  try {
    const result = await Promise.race([work(ending.signal), late, canceled]);
    signal?.throwIfAborted();
    return result;
  } catch {
    signal?.throwIfAborted();
    return undefined;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
