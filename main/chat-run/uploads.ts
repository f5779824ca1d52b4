import { withTimeLimit } from '../time-limit/index.ts';

const LONGEST_UPLOAD = 5 * 60_000;

/** Work that goes on after a reply has ended. Whoever signs out ends it, and waits for it. */
export function createBackgroundUploads() {
  const running = new Set<{ controller: AbortController; ended: Promise<unknown> }>();
  return {
    keep(work: (signal: AbortSignal) => Promise<unknown>) {
      const controller = new AbortController();
      const ended = withTimeLimit(LONGEST_UPLOAD, controller.signal, work).catch(() => {});
      const entry = { controller, ended };
      running.add(entry);
      void ended.then(() => running.delete(entry));
    },
    async stop() {
      const uploads = [...running];
      for (const { controller } of uploads) controller.abort();
      await Promise.all(uploads.map(({ ended }) => ended));
    },
  };
}
