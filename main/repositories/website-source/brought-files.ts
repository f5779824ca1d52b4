import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { blobId } from '../../../shared/git/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicFile } from '../../base/files/index.ts';
import { listCommit, localFile } from '../context/index.ts';

const ledger = z.record(z.string(), z.array(z.string()));
/** Beside Git's own records, so that it goes wherever the copy goes. */
const fileOf = (dir: string) => join(dir, '.git/trellane-brought.json');

/** By their paths, what Actions have made of a copy's files so far, as Git's ids. */
export async function versionsOfActions(dir: string) {
  const text = await readFile(fileOf(dir), 'utf8').catch(() => '');
  return ledger.safeParse(parsedJson(text)).data ?? {};
}

/** Notes that these contents come from Actions: they are no work of the person's own, now or later. */
export async function noteActionsFiles(
  dir: string,
  files: readonly { path: string; content: string }[],
): Promise<void> {
  const known = await versionsOfActions(dir);
  for (const { path, content } of files)
    known[path] = [...new Set([...(known[path] ?? []), blobId(Buffer.from(content))])];
  if (files.length) await atomicFile(fileOf(dir), JSON.stringify(known));
}

/**
 * The files of a copy as Trellane has left them: those of the commit that was downloaded, and what Actions have made of
 * them since where it still stands. All else is the person's own work.
 */
export async function broughtFiles(dir: string, commit: string | null) {
  const { files } = await listCommit(dir, commit);
  for (const [path, versions] of Object.entries(await versionsOfActions(dir))) {
    const local = await localFile(join(dir, path), files.get(path), versions);
    if (local && local !== 'other' && versions.includes(local.oid)) files.set(path, local);
  }
  return files;
}
