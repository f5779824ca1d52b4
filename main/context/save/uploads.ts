import { withTimeLimit } from '../../base/time-limit/index.ts';

const LONGEST_UPLOAD = 5 * 60_000;

export type BackgroundUploads = ReturnType<typeof createBackgroundUploads>;

/** Work that goes on after a reply has ended. Whoever signs out ends it, and waits for it. */
export function createBackgroundUploads() {
  const running = new Set<{ controller: AbortController; ended: Promise<unknown> }>();
  const allEnded = async () => {
    await Promise.all([...running].map(({ ended }) => ended));
  };
  return {
    /** Answers when the work has ended; nothing where it failed. */
    keep<Answer>(work: (signal: AbortSignal) => Promise<Answer>): Promise<Answer | undefined> {
      const controller = new AbortController();
      const ended = withTimeLimit(LONGEST_UPLOAD, controller.signal, work).catch(() => undefined);
      const entry = { controller, ended };
      running.add(entry);
      return ended.finally(() => running.delete(entry));
    },
    stop() {
      for (const { controller } of running) controller.abort();
      return allEnded();
    },
    /** Nothing when none runs: then nobody waits for them. */
    finish: () => (running.size ? allEnded() : undefined),
  };
}
