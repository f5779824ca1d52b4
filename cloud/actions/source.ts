import { isSafeSourcePath, readableText } from '../../shared/cloud/index.ts';
import { transaction } from '../database/index.ts';
import { type Repository, type Store, type StoredFile, websiteSource } from '../github/index.ts';
import { Refusal } from '../http/refusal.ts';
import { type Attempt, endAttempt } from './attempts.ts';
import { changeTask, taskOf } from './tasks.ts';

const MOST_BYTES = 256_000;
/** What an attempt prepares in a folder of its own; a bound working copy compares every file. */
const MOST_FILES = 200;
const MOST_CHARACTERS = 2_000_000;

/** The text files of the website's repository, as the attempt's changes are made of and compared with. */
export async function reviewedSource(store: Store, attempt: Attempt) {
  const task = await taskOf(store.database, attempt.task_id);
  const { name, branch, repository } = await websiteSource(
    store,
    task.site_id,
    attempt.user_id,
    'write',
  );
  const revision = await repository.headOf(branch);
  if (!revision) throw new Refusal(409, 'The website’s repository holds no source yet.');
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
  return { files, repository: name, revision };
}

async function textsOf(repository: Repository, files: readonly StoredFile[]) {
  const contents = await repository.contentsOf(files);
  return files.flatMap(({ path }, index) => {
    const content = readableText(contents[index] ?? Buffer.alloc(0));
    return content === undefined ? [] : [{ path, content }];
  });
}

/**
 * Commits the prepared files on top of what was reviewed, and sends the Action on its way to the website. What it has
 * prepared before goes there too: a change that was mended is delivered whole.
 */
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
  const { database } = store;
  const task = await taskOf(database, attempt.task_id);
  const { name, branch, repository } = await websiteSource(
    store,
    task.site_id,
    attempt.user_id,
    'write',
  );
  if (name !== source.repository)
    throw new Refusal(409, 'The website’s repository was changed meanwhile. Retry this Action.');
  const author = await database
    .selectFrom('users')
    .select(['id', 'name', 'email'])
    .where('id', '=', attempt.user_id)
    .executeTakeFirstOrThrow();
  const commit = await repository.commit({
    branch,
    parent: source.revision,
    message: task.title,
    author,
    files,
  });
  const earlier = task.delivery?.artifact;
  const changed = new Set(
    [...files, ...(earlier?.repository === name ? earlier.files : [])].map(({ path }) => path),
  );
  const delivered = (await repository.filesAt(commit)).filter(({ path }) => changed.has(path));
  const artifact = {
    repository: name,
    revision: commit,
    files: await textsOf(repository, delivered),
  };
  await transaction(database, async (open) => {
    const held = await endAttempt(open, attempt, true);
    await changeTask(
      open,
      held,
      {
        phase: 'execute',
        waiting: true,
        delivery: { ...(held.delivery ?? { mode: 'production', stage: 'production' }), artifact },
      },
      { kind: 'prepared', note: `Commit ${commit.slice(0, 10)}` },
    );
  });
}
