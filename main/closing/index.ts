import type { RegisteredRun } from '../state.ts';

const LONGEST_HOLD = 10_000;

/** Whether something runs that the person would miss. A background tick without a task is not asked about. */
export const asksBeforeClosing = (runs: Iterable<string>, polling: ReadonlySet<string>) =>
  [...runs].some((run) => !polling.has(run));

interface QuitOptions {
  runs: ReadonlyMap<string, RegisteredRun>;
  /** Run at every request to quit, in this order, without waiting for any of them. */
  first: (() => void)[];
  last: (() => void)[];
  /** What the quit waits for once: services that write files on this computer. */
  stops: () => Promise<unknown>[];
  quit: () => void;
}

/**
 * Answers each request to quit. The first one is held until everything that writes has stopped and every
 * stopped reply is saved, whatever their outcome; a stop that never ends holds it only for a while.
 */
export function createQuitSequence({ runs, first, last, stops, quit }: QuitOptions) {
  let held = false;
  let released = false;
  return (event: { preventDefault(): void }) => {
    for (const step of first) step();
    const waits = held ? [] : stops();
    for (const step of last) step();
    const settled = [...runs.values()].map((run) => {
      run.cancel();
      return run.settled;
    });
    if (released) return;
    if (!held && !waits.length && !settled.length) return;
    event.preventDefault();
    if (held) return;
    held = true;
    const limit = new Promise((resolve) => setTimeout(resolve, LONGEST_HOLD).unref());
    void Promise.race([Promise.allSettled([...waits, ...settled]), limit]).then(() => {
      released = true;
      quit();
    });
  };
}
