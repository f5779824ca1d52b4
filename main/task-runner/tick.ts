import { randomUUID } from 'node:crypto';
import type { RunEvent } from '../../shared/runs/index.ts';
import { createOpenQuestions } from '../open-questions/index.ts';
import type { AppState } from '../state.ts';
import { runNextTask } from './index.ts';
import type { TaskRunnerParts } from './options.ts';

export interface TaskTickOptions extends Omit<TaskRunnerParts, 'source' | 'local' | 'verifyCopy'> {
  state: Pick<
    AppState,
    'runs' | 'pollingRuns' | 'connectorRunId' | 'signingOut' | 'changingProviderAccount'
  >;
  workspace: () => string;
  source: (
    orgId: string,
    siteId: string,
    signal: AbortSignal,
  ) => ReturnType<NonNullable<TaskRunnerParts['source']>>;
  local: {
    prepare: (
      orgId: string,
      ...site: Parameters<NonNullable<TaskRunnerParts['local']>['prepare']>
    ) => ReturnType<NonNullable<TaskRunnerParts['local']>['prepare']>;
    open: NonNullable<TaskRunnerParts['local']>['open'];
  };
  verifyCopy: (
    orgId: string,
    ...copy: Parameters<NonNullable<TaskRunnerParts['verifyCopy']>>
  ) => Promise<unknown>;
  providerRequestWaits: (id: string) => boolean;
  push: (event: RunEvent) => void;
  /** Brings the window before a person who is elsewhere. */
  showWindow: () => void;
}

/** Answers the window's regular question whether there is work: takes up one Action, unless the AI is at work already. */
export function createTaskTick(options: TaskTickOptions) {
  const { state, workspace, source, local, verifyCopy, push, showWindow, ...parts } = options;
  const questions = createOpenQuestions(options.providerRequestWaits);
  let current: string | undefined;

  return async function tick({ orgId, siteId }: { orgId: string; siteId?: string | undefined }) {
    // Who asks while an Action runs may be a window that was loaded anew and shows none of its questions.
    if (current) questions.showAgain(current, push);
    const { runs, pollingRuns } = state;
    if (runs.size || state.connectorRunId || state.signingOut || state.changingProviderAccount)
      return { busy: true };

    const runId = randomUUID();
    const ending = new AbortController();
    let settle = () => {};
    const settled = new Promise<void>((resolve) => {
      settle = resolve;
    });
    runs.set(runId, { cancel: () => ending.abort(), settled });
    pollingRuns.add(runId);
    current = runId;
    const tell = (event: RunEvent) => {
      questions.remember(event);
      push(event);
    };
    try {
      return await runNextTask({
        ...parts,
        orgId,
        ...(siteId && { siteId }),
        root: workspace(),
        signal: ending.signal,
        source: (site, signal) => source(orgId, site, signal),
        local: { ...local, prepare: (...site) => local.prepare(orgId, ...site) },
        verifyCopy: (...copy) => verifyCopy(orgId, ...copy),
        claimed: () => pollingRuns.delete(runId),
        interaction(request) {
          tell({ runId, type: 'provider-request', request });
          if (request) showWindow();
        },
      });
    } finally {
      // A reply's end says more, but nobody reads the text of this one here.
      tell({ runId, type: 'done' } as RunEvent);
      current = undefined;
      runs.delete(runId);
      pollingRuns.delete(runId);
      settle();
    }
  };
}
