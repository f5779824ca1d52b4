import { CopyDatabaseError, type DatabaseRestoreFailure } from '../jobs/index.ts';
import { DatabaseToolError } from './client.ts';

const STAGE_LIMIT = 180_000;

export type Stages = ReturnType<typeof createStages>;

/** How far a restore has come. Each stage has its own time, and one that can show progress gets it anew. */
export function createStages(caller: AbortSignal) {
  const ending = new AbortController();
  const cancel = () => ending.abort(caller.reason);
  caller.addEventListener('abort', cancel, { once: true });
  if (caller.aborted) cancel();
  let stage: DatabaseRestoreFailure['stage'] = 'initialize';
  let timer: NodeJS.Timeout | undefined;
  function hasProgressed() {
    clearTimeout(timer);
    timer = setTimeout(() => {
      ending.abort(new DOMException('The time limit has passed.', 'TimeoutError'));
    }, STAGE_LIMIT);
  }
  return {
    signal: ending.signal,
    hasProgressed,
    enter(next: typeof stage) {
      stage = next;
      hasProgressed();
      ending.signal.throwIfAborted();
    },
    /** From here on the time is the caller's. */
    withoutLimit: () => clearTimeout(timer),
    end() {
      clearTimeout(timer);
      caller.removeEventListener('abort', cancel);
    },
    failure(error: unknown) {
      if (error instanceof CopyDatabaseError) return error;
      const { exitCode, databaseCode } =
        error instanceof DatabaseToolError
          ? error
          : { exitCode: undefined, databaseCode: undefined };
      const isTimeout = [error, ending.signal.reason].some(
        (reason) => reason instanceof DOMException && reason.name === 'TimeoutError',
      );
      return new CopyDatabaseError({
        stage,
        ...(isTimeout && { reason: 'timeout' }),
        ...(exitCode !== undefined && { exitCode }),
        ...(databaseCode !== undefined && { databaseCode }),
      });
    },
  };
}
