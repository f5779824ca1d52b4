import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { z } from 'zod';
import { attemptRequests } from '../../../shared/cloud/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import type { Session } from '../../account/session/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { tell } from '../../cloud/call/index.ts';
import { putBackBoundTaskSource } from '../source/index.ts';
import { LEASE_LOST } from './attempt.ts';

const openEdits = z.strictObject({
  userId: z.string(),
  org: z.string(),
  task: z.string(),
  attempt: z.string(),
  /** The attempt's own, which knows how the working copy was. */
  folder: z.string(),
  /** The working copy. */
  source: z.string(),
});
type Edited = z.infer<typeof openEdits>;

const ALIVE_EVERY = 2000;
/** A busy computer is late with its signs of life, and a power cut takes the last ones along. */
const TOLERANCE = 10_000;
/** So long an AI tool that was stopped may still write. */
const LAST_WRITES = 2500;

/** An attempt may have written hundreds. */
const MOST_NAMED = 8;

const folderIn = (root: string) => join(root, 'task-edits');
const fileOf = (root: string, attempt: string) => join(folderIn(root), `${attempt}.json`);

/** What an attempt has changed and nobody has taken lies in its folder, and in that of its Action when that was. */
const UNFINISHED = 'unfinished';
const TAKEN = 'taken';

export type OpenEdits = Awaited<ReturnType<typeof noteOpenEdits>>;

/**
 * An attempt changes the person's working copy from now on. Until the cloud has taken that, it can be put back, after a
 * sudden end of the app by its next start.
 */
export async function noteOpenEdits(root: string, edited: Edited) {
  const file = fileOf(root, edited.attempt);
  await mkdir(folderIn(root), { recursive: true, mode: 0o700 });
  await atomicFile(file, JSON.stringify(edited));
  const alive = setInterval(() => {
    const now = new Date();
    utimes(file, now, now).catch(() => {});
  }, ALIVE_EVERY);
  const isOpen = async () => (await standingAt(file)) !== undefined;
  /** What is touched later is the person's own: they were told that the attempt has ended. */
  let until = Number.POSITIVE_INFINITY;
  async function back() {
    const note = await putBack(edited, until);
    until = Math.min(until, Date.now() + LAST_WRITES);
    return note;
  }

  return {
    /** Leaves it to the next start of the app. */
    leave: () => clearInterval(alive),
    /** Answers what people have to know of it. */
    putBack: async () => ((await isOpen()) ? back() : undefined),
    /** Once more, when nothing of the attempt runs any more. */
    async finish() {
      clearInterval(alive);
      if (!(await isOpen())) return;
      await pause(LAST_WRITES);
      await back();
      if (await standingAt(edited.source)) await rm(file, { force: true });
    },
  };
}

/** The cloud has the changes, which stay. */
export async function closeEdits(
  root: string,
  { task, attempt }: { task: string; attempt: string },
) {
  const file = fileOf(root, attempt);
  if (!(await standingAt(file))) return;
  await writeFile(join(root, 'task-reviews', task, TAKEN), '');
  await rm(file, { force: true });
}

/** Where that lies what the last attempt of the Action had to leave unfinished; nothing once a later one was taken. */
export async function unfinishedEdits(attemptFolder: string): Promise<string | undefined> {
  const folder = dirname(attemptFolder);
  const changedAt = async (path: string) => (await standingAt(path))?.mtimeMs ?? 0;
  let [newest, since] = [undefined as string | undefined, await changedAt(join(folder, TAKEN))];
  for (const attempt of await readdir(folder)) {
    const path = join(folder, attempt, UNFINISHED);
    const at = await changedAt(path).catch(() => 0);
    if (at > since) [newest, since] = [path, at];
  }
  return newest;
}

/** Puts back what a sudden end of the app has left half done, unless it still waits to be handed over. */
export async function putBackLeftEdits(
  root: string,
  { userId, lastingApi }: Session,
  {
    isWaiting,
    hasEnded,
  }: {
    isWaiting: (attempt: string) => Promise<boolean>;
    /** On the computer from which this one was copied the attempt may go on. */
    hasEnded: boolean;
  },
) {
  for (const name of await readdir(folderIn(root)).catch(() => [])) {
    const file = join(folderIn(root), name);
    const edited = openEdits.safeParse(parsedJson(await readFile(file, 'utf8'))).data;
    // The disk of the working copy may come back.
    if (edited && (edited.userId !== userId || !(await standingAt(edited.source)))) continue;
    if (edited && (await isWaiting(edited.attempt))) continue;
    const until = (await stat(file)).mtimeMs + TOLERANCE;
    const note = edited && (await putBack(edited, until));
    if (note && hasEnded) {
      const { org, task, attempt } = edited;
      const body = { attempt, error: `${LEASE_LOST} ${note}`, canceled: false };
      await tell(lastingApi, attemptRequests.fail, { org, task, body }).catch(() => {});
    }
    await rm(file, { force: true });
  }
}

async function putBack({ folder, source }: Edited, until: number) {
  const keep = join(folder, UNFINISHED);
  const done = await putBackBoundTaskSource(folder, keep, until).catch(() => undefined);
  if (!done)
    return `The website’s files in ${source} could not be put back. Look at them before the next attempt.`;
  const { files, left } = done;
  const names = [...files.slice(0, MOST_NAMED), ...(files.length > MOST_NAMED ? ['…'] : [])];
  const kept = `These files were put back to how they were before this attempt: ${names.join(', ')}. What had changed in them, also what people had written themselves, is kept on the computer ${hostname()} in ${keep}.`;
  const stays = `These files stay as they are, as somebody has changed them later or their former content is not known: ${left.join(', ')}.`;
  return [...(files.length ? [kept] : []), ...(left.length ? [stays] : [])].join(' ');
}
