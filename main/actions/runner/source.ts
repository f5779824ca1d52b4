import { rm, writeFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { type AnswerOf, attemptRequests } from '../../../shared/cloud/index.ts';
import { standingAt } from '../../base/files/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { noteActionsFiles } from '../../repositories/website-source/index.ts';
import {
  type BoundSource,
  collectBoundTaskSource,
  collectTaskSource,
  prepareBoundTaskSource,
  prepareTaskSource,
  type SourceFile,
  showReviewed,
} from '../source/index.ts';
import { type Attempt, LONG_REQUEST } from './attempt.ts';
import { noteOpenEdits, unfinishedEdits } from './open-edits.ts';
import type { LocalActionRuntime } from './prompt.ts';

type Reviewed = AnswerOf<typeof attemptRequests.readSource>;

interface PreparedSource {
  /** Where it lies. */
  root: string;
  localSource?: BoundSource;
  localRuntime?: LocalActionRuntime;
  /** The folder with what an earlier attempt had to leave unfinished. */
  unfinished?: string | undefined;
  /** What the agent has changed. */
  collect(): Promise<SourceFile[]>;
}

/** The website's source as the change is made of it. */
export async function readReviewed(attempt: Attempt): Promise<Reviewed> {
  const { options, task, place, signal, lease } = attempt;
  const reviewed = await lease.during(() =>
    ask(
      options.person.lastingApi,
      attemptRequests.readSource,
      { ...place, body: { attempt: task.attempt } },
      { timeout: LONG_REQUEST, signal },
    ),
  );
  signal.throwIfAborted();
  return reviewed;
}

/** Gives the agent the website's source to change: a copy of its own, or the person's working copy. */
export async function layOutSource(
  attempt: Attempt,
  folder: string,
  reviewed: Reviewed,
): Promise<PreparedSource> {
  const { mode } = attempt.task.delivery ?? {};
  if (mode === 'local-first' || mode === 'local-production')
    return inWorkingCopy(attempt, folder, reviewed);
  await prepareTaskSource(folder, reviewed.files);
  return {
    root: join(folder, 'source'),
    collect: () => collectTaskSource(folder, reviewed.files),
  };
}

async function inWorkingCopy(
  attempt: Attempt,
  folder: string,
  reviewed: Reviewed,
): Promise<PreparedSource> {
  const { options, task, signal, stage } = attempt;
  const { source, local } = options;
  const { site_id: siteId, delivery } = task;
  if (!source)
    throw new Error('Connect this website’s local working copy before preparing changes.');
  const binding = await source(siteId, signal);
  signal.throwIfAborted();
  if (binding.bound && binding.repository === reviewed.repository)
    await showReviewed(binding.path, binding.revision, reviewed, signal);
  const localSource = await prepareBoundTaskSource(folder, binding, reviewed, signal);
  if (!local)
    throw new Error(
      'Local runtime recovery is unavailable. Continue this website’s workflow setup before preparing the Action.',
    );
  await stage('Checking the bound Local WordPress website.');
  const localRuntime = await local.prepare(siteId, signal);
  signal.throwIfAborted();
  if (
    localRuntime.mode !== delivery?.mode ||
    localRuntime.sourcePath !== localSource.root ||
    localRuntime.repository !== localSource.repository ||
    localRuntime.sourceRevision !== localSource.revision ||
    localRuntime.sourceBranch !== localSource.branch
  )
    throw new Error(
      'The Action source and verified Local website differ. Existing files were preserved.',
    );
  attempt.edits = await noteOpenEdits(options.root, {
    userId: options.person.userId,
    org: options.orgId,
    task: task.id,
    attempt: task.attempt,
    folder,
    source: localSource.root,
  });
  attempt.sourcePlace = relative(localRuntime.wordpressPath, localSource.root).split(sep).join('/');
  return {
    root: localSource.root,
    localSource,
    localRuntime,
    unfinished: await unfinishedEdits(folder),
    async collect() {
      const changes = await collectBoundTaskSource(
        localSource,
        await source(siteId, signal),
        signal,
      );
      await noteActionsFiles(localSource.root, changes);
      await localRuntime.recheck();
      signal.throwIfAborted();
      await local.open(localRuntime, signal);
      return changes;
    },
  };
}

/** Puts the reviewed files before the agent that brings them to the website, in place of an earlier attempt's. */
export async function layOutReviewed(folder: string, artifact: unknown) {
  const file = join(folder, 'reviewed-source.json');
  const earlier = await standingAt(file);
  if (earlier && !earlier.isFile())
    throw new Error('The reviewed source was replaced. Existing files were preserved.');
  await rm(file, { force: true });
  if (artifact !== undefined && artifact !== null)
    await writeFile(file, JSON.stringify(artifact, null, 2), { flag: 'wx', mode: 0o600 });
}
