import { randomUUID } from 'node:crypto';
import { readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';
import { hasCode } from '../../base/errors/index.ts';
import { isFinderFile, standingAt } from '../../base/files/index.ts';
import {
  COPY_PHASES,
  type CopyEntry,
  type CopyScope,
  copyEntry,
  copyScope,
  sameScope,
} from './copy.ts';
import { forAll, JOURNAL, verifyFile } from './tree.ts';

const copyJournal = z.object({
  jobId: z.string(),
  scope: copyScope,
  state: z.enum(['running', 'interrupted']),
  phase: z.enum(COPY_PHASES),
  files: z.array(copyEntry),
  snapshotId: z.string().min(1).optional(),
  expectedFiles: z.number().optional(),
  expectedBytes: z.number().optional(),
  directories: z.array(z.string()).optional(),
  database: copyEntry.optional(),
});

/** What a copy holds already, so that it can go on after an interruption. */
export type CopyJournal = z.infer<typeof copyJournal>;

/** Replaces the journal in one step. */
export const saveJournal = (staging: string, journal: CopyJournal) =>
  placeFile(staging, JOURNAL, JSON.stringify(journal));

const SAVED_EVERY = 1000;
const LARGE_FILE = 1024 * 1024;

export type JournalWriter = ReturnType<typeof createJournalWriter>;

/** Keeps the journal of a running copy. */
export function createJournalWriter(staging: string, journal: CopyJournal) {
  let savedAt = 0;
  async function save(change: Partial<CopyJournal> = {}) {
    Object.assign(journal, change);
    await saveJournal(staging, journal);
    savedAt = Date.now();
  }
  return {
    journal,
    save,
    /** Small files come by the thousand: of those a kill costs what has arrived within the last second. */
    async addFile(entry: CopyEntry) {
      journal.files.push(entry);
      if (entry.bytes > LARGE_FILE || Date.now() - savedAt >= SAVED_EVERY) await save();
    },
  };
}

/** Puts a file of the engine's own into a copy, whole or not at all; what a kill leaves is known to be ours. */
export async function placeFile(staging: string, name: string, text: string) {
  const made = join(staging, `.job-${randomUUID()}.tmp`);
  try {
    await writeFile(made, text, { flag: 'wx', mode: 0o600 });
    await rename(made, join(staging, name));
  } catch (error) {
    await rm(made, { force: true });
    throw error;
  }
}

/** Reads what an interrupted copy holds, and every file of it again: nothing that has changed is built upon. */
export async function readJournal(
  staging: string,
  jobId: string,
  scope: CopyScope,
  signal?: AbortSignal,
): Promise<CopyJournal> {
  if (!(await standingAt(staging))?.isDirectory())
    throw new Error('The previous copy is not a plain directory.');
  const text = await readFile(join(staging, JOURNAL), 'utf8').catch(async (error) => {
    // The app was killed before the first journal stood.
    const isNew = hasCode(error, 'ENOENT') && (await readdir(staging)).every(isUnfinished);
    if (isNew) return undefined;
    throw error;
  });
  if (text === undefined) return newJournal(jobId, scope);

  const { data: journal } = copyJournal.safeParse(parsedJson(text));
  const hasStarted =
    journal && (journal.phase !== 'checking-access' || journal.files.length || journal.database);
  if (
    journal?.jobId !== jobId ||
    !sameScope(journal.scope, scope) ||
    (hasStarted && !journal.snapshotId)
  )
    throw new Error('The previous copy belongs to another source or is incomplete.');
  if (journal.files.some(({ path }) => !path.startsWith('website/')))
    throw new Error('The previous copy contains an unsafe file entry.');
  if (journal.database && journal.database.path !== 'database.sql')
    throw new Error('The previous copy contains an unsafe database entry.');
  await forAll(entriesOf(journal), (entry) => verifyFile(staging, entry, signal));
  return journal;
}

const isUnfinished = (name: string) => name.startsWith('.job-') || isFinderFile(name);

export const newJournal = (jobId: string, scope: CopyScope): CopyJournal => ({
  jobId,
  scope,
  state: 'interrupted',
  phase: 'checking-access',
  files: [],
});

export const entriesOf = ({ files, database }: Pick<CopyJournal, 'files' | 'database'>) =>
  database ? [...files, database] : files;
