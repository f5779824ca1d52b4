/**
 * Runs work whose signal fires when the time is up, with a "TimeoutError", or when the caller cancels,
 * with the caller's reason. `AbortSignal.any` is no substitute: Node can collect such a signal while an
 * answer's body is still being read, and the work then never ends.
 */
export async function withTimeLimit<Result>(
  milliseconds: number,
  caller: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const ending = new AbortController();
  const cancel = () => ending.abort(caller?.reason);
  const timer = setTimeout(
    () => ending.abort(new DOMException('The time limit has passed.', 'TimeoutError')),
    milliseconds,
  );
  caller?.addEventListener('abort', cancel, { once: true });
  if (caller?.aborted) cancel();
  try {
    return await work(ending.signal);
  } finally {
    clearTimeout(timer);
    caller?.removeEventListener('abort', cancel);
  }
}
