import { rm, writeFile } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import {
  type AnswerOf,
  attemptRequests,
  isSafeSourcePath,
  localRoute,
} from '../../../shared/cloud/index.ts';
import { standingAt } from '../../base/files/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { collectTaskSource, prepareTaskSource, type SourceFile } from '../source/index.ts';
import { type Attempt, LONG_REQUEST } from './attempt.ts';
import { type LocalLook, lookLocally } from './local-look.ts';
import { noteWhose, unfinishedSource } from './unfinished.ts';

export type Reviewed = AnswerOf<typeof attemptRequests.readSource>;

interface PreparedSource {
  /** Where the agent changes it. */
  root: string;
  /** On the routes that begin on this computer. */
  local?: LocalLook | undefined;
  /** The folder with what an earlier attempt had to leave unfinished. */
  unfinished: string | undefined;
  /** What the agent has changed, and what people have to know of it. */
  collect(): Promise<{ files: SourceFile[]; note?: string | undefined }>;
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

/** Gives the agent a copy of the website's source to change, which is its own on every route. */
export async function layOutSource(
  attempt: Attempt,
  folder: string,
  reviewed: Reviewed,
): Promise<PreparedSource> {
  const isLocal = localRoute(attempt.task.delivery?.mode);
  const { userId } = attempt.options.person;
  const unfinished = await unfinishedSource(folder, userId);
  await noteWhose(folder, userId);
  await prepareTaskSource(folder, reviewed.files);
  const most = isLocal ? Number.POSITIVE_INFINITY : undefined;
  const changed = () => collectTaskSource(folder, reviewed.files, most);
  const local = isLocal ? await lookLocally(attempt, reviewed, changed) : undefined;
  return {
    root: join(folder, 'source'),
    local,
    unfinished,
    async collect() {
      const files = await changed();
      return { files, note: await local?.finish(files) };
    },
  };
}

/** Whether a file belongs to the copy that is the agent's own: nobody has to be there for it to change that. */
export const inOwnSource = (folder: string) => (path: string) => {
  const way = relative(join(folder, 'source'), resolve(folder, path));
  return !isAbsolute(way) && isSafeSourcePath(way.replaceAll(sep, '/'));
};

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
