import { isSafeSourcePath } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import { type Store, websiteSource } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import { textsOf } from './artifact.ts';
import { type Attempt, endAttempt } from './attempts.ts';
import { commitPrepared, type OpenChange, publish, reviewedHead } from './branches/index.ts';
import { changeTask, type StepChanges } from './steps.ts';
import { type Task, taskOf } from './tasks.ts';

const MOST_BYTES = 256_000;
/** What an attempt prepares in a folder of its own; a bound working copy compares every file. */
const MOST_FILES = 200;
const MOST_CHARACTERS = 2_000_000;

/** The text files of the website's repository, as the attempt's changes are made of and compared with. */
export async function reviewedSource(store: Store, attempt: Attempt) {
  const task = await taskOf(store.database, attempt.task_id);
  const { name, repository, revision, former } = await (isTriedFirst(task)
    ? reviewedHead
    : liveHead)(store, task, attempt.user_id);
  const isLocal = task.delivery?.mode.startsWith('local-') ?? false;
  const eligible = (await repository.filesAt(revision)).filter(
    ({ path, size }) => isSafeSourcePath(path) && size <= MOST_BYTES,
  );
  const files = await textsOf(repository, eligible);
  if (!isLocal && files.length > MOST_FILES)
    throw new Refusal(
      413,
      `The website’s repository has ${files.length} text files; an Action prepares changes of ${MOST_FILES} at most. Ask for this change in a conversation.`,
    );
  const source = JSON.stringify({ repository: name, revision });
  await store.database
    .updateTable('task_attempts')
    .set({ source })
    .where('id', '=', attempt.id)
    .execute();
  return { files, repository: name, revision, ...(isLocal && former && { former }) };
}

/** Its change waits on the staging branch until somebody publishes it. */
export const isTriedFirst = ({ delivery }: Task) => delivery?.stage === 'staging';

async function liveHead(store: Store, { site_id }: Task, userId: string) {
  const { name, branch, repository } = await websiteSource(store, site_id, userId, 'write');
  const revision = await repository.headOf(branch, 'now');
  if (!revision) throw new Refusal(409, 'The website’s repository holds no source yet.');
  return { name, repository, revision, former: undefined };
}

/** Commits the prepared files on top of what was reviewed, and sends the Action on its way to the website. */
export async function acceptPrepared(
  store: Store,
  attempt: Attempt,
  files: readonly { path: string; content: string }[],
) {
  const { source } = attempt;
  if (!source) throw new Refusal(409, 'This attempt has not read the source that it changes.');
  if (!files.every(({ path }) => isSafeSourcePath(path)))
    throw new Refusal(400, 'A prepared file has a path that can’t be published.');
  if (JSON.stringify(files).length > MOST_CHARACTERS)
    throw new Refusal(413, 'The prepared files are too large together.');
  const task = await taskOf(store.database, attempt.task_id);
  const role = isTriedFirst(task) ? 'staging' : 'production';
  const commit = await commitPrepared(store, { task, attempt, source, files, role });
  await transaction(store.database, async (open) => {
    const held = await endAttempt(open, attempt, true);
    const open_changes = held.open_changes?.map((one): OpenChange => {
      const { next, ...change } = one;
      return change.to === commit ? { ...change, on: [role] } : one;
    });
    const note = `Commit ${commit.slice(0, 10)}`;
    await changeTask(open, held, 'prepared', { open_changes }, { note });
  });
}

/** Publishes what an Action has changed on the staging branch, and answers how it goes on. */
export async function publishWork(
  store: Store,
  task: Task,
  userId: string,
): Promise<{ changes: StepChanges<'publish'>; note?: string }> {
  const { delivery: tried } = task;
  const { targetSiteId: triedOn, artifact, ...route } = tried ?? { mode: 'staging' };
  const live = { ...route, stage: 'production', ...(triedOn && { triedOn }) } as const;
  if (!artifact) return { changes: { phase: 'execute', delivery: live } };
  const end = await publish(store, task, userId);
  if (end.kind === 'anew') {
    const delivery = { ...(tried ?? live), artifact: end.artifact };
    // Another repository has nothing of it.
    const left = !end.artifact && { open_changes: [] };
    return { changes: { phase: 'prepare', delivery, ...left }, note: end.reason };
  }
  return { changes: { phase: 'execute', delivery: { ...live, artifact: end.artifact } } };
}
