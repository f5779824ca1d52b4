import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { atomicFile } from '../../base/files/index.ts';
import type { Attempt, ClaimedTask } from './attempt.ts';
import { ownFolder } from './folders.ts';
import { layOutSource, readReviewed } from './source.ts';

/** What a change was made for, and of. It is good for another attempt only while both are the same. */
const madeFor = z.strictObject({
  order: z.string(),
  repository: z.string(),
  revision: z.string(),
});
export type MadeFor = z.infer<typeof madeFor>;

const refusedWork = z.strictObject({
  userId: z.string(),
  madeFor,
  files: z.array(z.strictObject({ path: z.string(), content: z.string() })),
});
type RefusedWork = z.infer<typeof refusedWork>;

const HANDED_OVER =
  'The changes that an earlier attempt had finished were handed over. Nothing was done again.';

const fileOf = (root: string, task: string) => join(root, 'task-refused', `${task}.json`);

/** A right, a sign-in, a protected branch or a limit at GitHub: somebody puts that right, and retries the Action. */
export const canBePutRight = (error: unknown) =>
  error instanceof CloudRequestError && error.status === 403;

export async function keepRefused(root: string, task: string, work: RefusedWork) {
  const file = fileOf(root, task);
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await atomicFile(file, JSON.stringify(work));
}

export const forgetRefused = (root: string, task: string) =>
  rm(fileOf(root, task), { force: true });

/** As many of people's words as the cloud tells a new attempt. */
const MOST_HEARD = 50;

/** All that the agent was asked for, with what people have written to it. */
export const orderOf = (task: ClaimedTask, heard: readonly string[]) => {
  const { title, details, acceptance, risks, source, delivery } = task;
  const { mode, stage, targetSiteId } = delivery ?? {};
  const route = [mode, stage, targetSiteId];
  const words = heard.slice(-MOST_HEARD);
  return hashOf(JSON.stringify([title, details, acceptance, risks, source, route, words]));
};

/**
 * Hands over what an earlier attempt had finished when the cloud could not take it. Answers false where there is no such
 * work, or its order or the repository has changed since: then the agent begins anew.
 */
export async function handOverRefused(attempt: Attempt): Promise<boolean> {
  const { options, task, place, view, stage, finished, lease, signal } = attempt;
  const { root, person } = options;
  if (task.phase !== 'prepare') return false;
  const text = await readFile(fileOf(root, task.id), 'utf8').catch(() => '');
  const earlier = refusedWork.safeParse(parsedJson(text)).data;
  if (earlier?.userId !== person.userId) return false;
  const { madeFor, files } = earlier;
  if (madeFor.order !== orderOf(task, attempt.words.heard)) return false;
  const reviewed = await readReviewed(attempt);
  if (reviewed.repository !== madeFor.repository || reviewed.revision !== madeFor.revision)
    return false;

  await stage('Handing over the changes that an earlier attempt has finished.');
  const { folder } = await ownFolder(attempt);
  let note: string | undefined;
  try {
    const source = await layOutSource(attempt, folder, reviewed);
    for (const { path, content } of files) {
      const file = join(source.root, path);
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, content);
    }
    const changed = await source.collect();
    note = changed.note;
    const body = { attempt: task.attempt, files: changed.files };
    await finished.keep({ kind: 'prepared', input: { ...place, body }, madeFor });
  } catch (error) {
    // It fits no more, and must not keep the agent from beginning anew.
    if (!signal.aborted) await forgetRefused(root, task.id);
    throw error;
  }
  await view.complete([HANDED_OVER, note].filter(Boolean).join('\n\n'));
  await lease.finish();
  await finished.handOver(attempt.api);
  return true;
}
