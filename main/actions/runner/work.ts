import { attemptRequests, MODEL_UNAVAILABLE } from '../../../shared/cloud/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import { ask, tell } from '../../cloud/call/index.ts';
import { type Attempt, LONG_REQUEST, targetOf } from './attempt.ts';
import { conversationFolder, ownFolder } from './folders.ts';
import { phaseInstructions, pinProcedures } from './procedures.ts';
import { readTools } from './read-tools.ts';
import { isUnfinished } from './report.ts';
import { layOutReviewed, layOutSource } from './source.ts';
import { workWithAgent } from './turns.ts';

const IN_WORKING_COPY =
  '\nFor this admitted Action, localSource.path is the authoritative source directory instead of source/. Preserve every localSource.preserve path and all Git metadata. Trellane publishes only this Action’s delta.';

/** The way of an attempt from its claim to its report. */
export async function carryOut(attempt: Attempt) {
  const { options, task, place, api, lease, signal, view, stage } = attempt;
  const { phase } = task;
  const executes = phase === 'execute';
  const body = { attempt: task.attempt };
  await stage(`Preparing to work on ${task.title}.`);
  const selection = await usableTool(attempt);
  const backupWarning = executes || phase === 'prepare' ? await backUp(attempt) : undefined;

  await stage('Opening the task workspace.');
  // Not bound to the signal: an access that is granted late has to be given back.
  const session = await lease.during(() =>
    ask(options.api, attemptRequests.openSession, { ...place, body }),
  );
  attempt.run = session;
  signal.throwIfAborted();
  const setUp = { id: 'setup', name: 'prepare_workspace' };
  view.note({ step: { ...setUp, state: 'running' } });
  await stage(
    executes
      ? 'Preparing the website context and connection.'
      : 'Loading the approved task context.',
  );
  const { folder, startSsh, saveContext } = executes
    ? await conversationFolder(attempt, session)
    : await ownFolder(attempt);
  const source = phase === 'prepare' ? await layOutSource(attempt, folder) : undefined;
  if (executes) await layOutReviewed(folder, task.delivery?.artifact);
  const websiteName = String(Object(session.context.website).name ?? '');
  const pinnedProcedures = await pinProcedures(folder, task.source, websiteName);
  await startSsh?.();
  await view.step({ ...setUp, state: 'complete' });
  signal.throwIfAborted();

  const report = await workWithAgent(attempt, {
    run: {
      selection,
      cwd: folder,
      instructions: `${phaseInstructions(task)}${source?.localSource ? IN_WORKING_COPY : ''}`,
      tools: readTools(attempt, session),
    },
    chatId: session.chatId,
    asker: { website: websiteName, title: task.title },
    facts: {
      task,
      website: session.context,
      pinnedProcedures,
      localSource: source?.localSource,
      localRuntime: source?.localRuntime,
      backupWarning,
    },
  });
  await saveContext?.();
  const files = isUnfinished(report) ? undefined : await source?.collect();
  await lease.finish();
  if (files)
    await tell(
      api,
      attemptRequests.deliverPrepared,
      { ...place, body: { ...body, files } },
      { timeout: LONG_REQUEST },
    );
  else await tell(api, attemptRequests.report, { ...place, body: { ...body, report } });
}

async function usableTool({ options, task, signal }: Attempt): Promise<AiSelection> {
  const { selection } = task;
  const tool = selection && (await options.aiTools.status(selection.provider, signal));
  signal.throwIfAborted();
  if (!tool?.connected || !tool.models.some(({ id }) => id === selection?.model))
    throw new Error(MODEL_UNAVAILABLE);
  return selection as AiSelection;
}

/** Answers why there is no fresh copy of the website; the agent then decides with that in mind. */
async function backUp({ options, task, signal, stage }: Attempt): Promise<string | undefined> {
  await stage('Preparing a website copy and recovery backup.');
  try {
    if (!options.verifyCopy) throw new Error('Automatic backup is unavailable on this desktop.');
    await options.verifyCopy(targetOf(task), task.attempt, signal, stage);
    signal.throwIfAborted();
    return undefined;
  } catch (error) {
    signal.throwIfAborted();
    await stage(
      'The automatic backup could not finish. Checking recovery options before continuing.',
    );
    return (error instanceof Error && error.message) || 'Automatic backup could not finish.';
  }
}
