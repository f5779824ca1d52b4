import type { AppState } from '../../base/state.ts';

/** How many replies and Actions the person would miss. A background tick without a task is none. */
export const repliesAtWork = (
  { runs, pollingRuns }: { runs: Pick<AppState['runs'], 'keys'>; pollingRuns: ReadonlySet<string> },
  backgroundWork = 0,
) => [...runs.keys()].filter((run) => !pollingRuns.has(run)).length + backgroundWork;
