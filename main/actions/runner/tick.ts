import { randomUUID } from 'node:crypto';
import type { RunEvent } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import type { OpenQuestions } from '../../ai/open-questions/index.ts';
import type { AppState, RegisteredRun } from '../../base/state.ts';
import { INTERRUPTED, Unwanted } from './attempt.ts';
import { takeOutDeclined } from './declined-changes.ts';
import { runNextTask } from './index.ts';
import type { TaskRunnerParts } from './options.ts';

export interface TaskTickOptions
  extends Omit<TaskRunnerParts, 'person' | 'source' | 'waitingCommit' | 'local' | 'verifyCopy'> {
  state: Pick<AppState, 'runs' | 'pollingRuns' | 'connectorRunId' | 'changingProviderAccount'>;
  session: () => Session | undefined;
  workingRoot: () => string;
  /** Without AI tools this computer leaves all work to the person's others. */
  runsAi: boolean;
  source: (
    orgId: string,
    siteId: string,
    signal: AbortSignal,
  ) => ReturnType<NonNullable<TaskRunnerParts['source']>>;
  waitingCommit: (
    orgId: string,
    ...asked: Parameters<NonNullable<TaskRunnerParts['waitingCommit']>>
  ) => ReturnType<NonNullable<TaskRunnerParts['waitingCommit']>>;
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
  ) => ReturnType<NonNullable<TaskRunnerParts['verifyCopy']>>;
  /** Whether a reply only waits for an answer that nobody gives. */
  isLeft: (runId: string) => boolean;
  /** Of all work but replies: their conversations show them. */
  questions: OpenQuestions;
  push: (event: RunEvent) => void;
  /** Brings the window before a person who is elsewhere. */
  showWindow: () => void;
}

/** Answers the window's regular question whether there is work: takes up one Action, unless the AI is at work already. */
export function createTaskTick(options: TaskTickOptions) {
  const {
    state,
    session,
    workingRoot,
    runsAi,
    source,
    waitingCommit,
    local,
    verifyCopy,
    isLeft,
    questions,
    push,
    showWindow,
    ...parts
  } = options;

  return async function tick({ orgId, siteId }: { orgId: string; siteId?: string | undefined }) {
    if (!runsAi) return { idle: true };
    // Who asks may be a window that was loaded anew and shows no questions.
    questions.showAgain(push);
    const { runs, pollingRuns } = state;
    const asking = session();
    // Also during other work: the person may push before that ends. What fails is tried again by the next tick.
    if (asking)
      await takeOutDeclined(workingRoot(), asking, {
        org: orgId,
        workingFolders: parts.workingFolders,
      }).catch(() => {});
    const person = session();
    const isAtWork = [...runs.keys()].some((id) => !isLeft(id));
    if (!person || isAtWork || state.connectorRunId || state.changingProviderAccount)
      return { busy: true };

    const runId = randomUUID();
    const ending = new AbortController();
    let settle = () => {};
    const settled = new Promise<void>((resolve) => {
      settle = resolve;
    });
    const run: RegisteredRun = {
      cancel: (isUnwanted) => ending.abort(isUnwanted ? new Unwanted(INTERRUPTED) : undefined),
      settled,
    };
    runs.set(runId, run);
    pollingRuns.add(runId);
    const tell = (event: RunEvent) => {
      questions.remember(event);
      push(event);
    };
    try {
      return await runNextTask({
        ...parts,
        person,
        orgId,
        ...(siteId && { siteId }),
        root: workingRoot(),
        signal: ending.signal,
        source: (site, signal) => source(orgId, site, signal),
        waitingCommit: (...asked) => waitingCommit(orgId, ...asked),
        local: { ...local, prepare: (...site) => local.prepare(orgId, ...site) },
        verifyCopy: (...copy) => verifyCopy(orgId, ...copy),
        claimed(taskId) {
          pollingRuns.delete(runId);
          run.taskId = taskId;
        },
        interaction(request) {
          tell({ runId, type: 'provider-request', request });
          if (request) showWindow();
        },
      });
    } finally {
      // A reply's end says more, but nobody reads the text of this one here.
      tell({ runId, type: 'done' } as RunEvent);
      runs.delete(runId);
      pollingRuns.delete(runId);
      settle();
    }
  };
}
