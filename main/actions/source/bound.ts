import fs from 'node:fs';
import { copyFile, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { WebsiteSourceStatus } from '../../../shared/bridge/index.ts';
import { NO_WORKING_COPY, UNCHANGED_SOURCE } from '../../../shared/cloud/index.ts';
import { gitLibrary } from '../../repositories/context/index.ts';
import { gitIndexFingerprint } from '../../repositories/git-formats/index.ts';
import { boundFiles } from './inventory.ts';
import { type PutBack, putBackSource } from './put-back.ts';
import {
  DELETED,
  MOST_CHANGED_CHARACTERS,
  MOST_CHANGED_FILES,
  type SourceFile,
  type SourceSnapshot,
} from './source-file.ts';

/** A working copy as it was before an Action changed it. */
export interface BoundSource {
  root: string;
  repository: string;
  revision: string;
  branch: string | null;
  files: SourceFile[];
  /** Local work, and what can't be compared: the Action must leave it alone. */
  protected: string[];
  fingerprints: Record<string, string>;
  /** Of what is staged. */
  index: string;
}

/** Writes down how the working copy stands, once it fits what the cloud has reviewed. */
export async function prepareBoundTaskSource(
  folder: string,
  binding: WebsiteSourceStatus,
  snapshot: SourceSnapshot,
  signal: AbortSignal,
): Promise<BoundSource> {
  if (!binding.bound) throw new Error(binding.problem ?? NO_WORKING_COPY);
  if (binding.repository !== snapshot.repository)
    throw new Error(
      'The local working copy must match the approved repository revision before this Action can prepare changes. Existing files were preserved.',
    );
  const { path: root, repository, revision, branch } = binding;
  const head = await checkedOut(root);
  if (head.revision !== revision || head.branch !== branch)
    throw new Error('The local repository revision or branch changed.');

  const { files, fingerprints } = await boundFiles(root, signal);
  const local = contents(files);
  const reviewed = contents(snapshot.files);
  const differs = (path: string) => !local.has(path) || local.get(path) !== reviewed.get(path);
  const before: BoundSource = {
    root,
    repository,
    revision,
    branch,
    files,
    protected: [...new Set([...reviewed.keys(), ...Object.keys(fingerprints)])].filter(differs),
    fingerprints,
    index: await gitIndexFingerprint(root),
  };
  await copyFile(join(root, '.git/index'), join(folder, INDEX_BEFORE));
  const file = join(folder, SOURCE_BEFORE);
  await writeFile(file, JSON.stringify(before), { flag: 'wx', mode: 0o600 });
  return before;
}

const SOURCE_BEFORE = 'source-before.json';
const INDEX_BEFORE = 'index-before';

/**
 * Puts a working copy back to how it was when this was written down in an attempt's folder, as far as nothing was touched
 * after that time. What had changed is kept below the folder `keep`.
 */
export async function putBackBoundTaskSource(
  folder: string,
  keep: string,
  until: number,
): Promise<PutBack> {
  const file = join(folder, SOURCE_BEFORE);
  const before: BoundSource = JSON.parse(await readFile(file, 'utf8'));
  const { mtimeMs: since } = await stat(file);
  return putBackSource({ before, index: join(folder, INDEX_BEFORE), keep, since, until });
}

/** What the Action itself has changed, without the local work that was there before. */
export async function collectBoundTaskSource(
  before: BoundSource,
  binding: WebsiteSourceStatus,
  signal: AbortSignal,
): Promise<SourceFile[]> {
  const { root, repository, revision, branch } = before;
  const head = await checkedOut(root);
  const stands =
    binding.bound &&
    binding.path === root &&
    binding.repository === repository &&
    [binding.revision, head.revision].every((one) => one === revision) &&
    [binding.branch, head.branch].every((one) => one === branch) &&
    (await gitIndexFingerprint(root)) === before.index;
  if (!stands)
    throw new Error(
      'The source binding or Git revision changed during this Action. Local changes and the before-image were preserved.',
    );

  const { files, fingerprints } = await boundFiles(root, signal);
  const now = contents(files);
  const untouchable = new Set(before.protected);
  const changed = (path: string) => fingerprints[path] !== before.fingerprints[path];
  if (before.protected.some(changed))
    throw new Error(
      'This Action changed a file that already contained local work. Publishing stopped. A before-image of eligible text files is saved in this Action’s private workspace; inspect and reconcile the working copy.',
    );
  if (before.files.some(({ path }) => !now.has(path))) throw new Error(DELETED);
  if (Object.keys(fingerprints).some((path) => changed(path) && !now.has(path)))
    throw new Error(
      'Binary, large or sensitive source changes cannot be published by this Action.',
    );
  const changes = files.filter(({ path }) => !untouchable.has(path) && changed(path));
  if (
    changes.length > MOST_CHANGED_FILES ||
    JSON.stringify(changes).length > MOST_CHANGED_CHARACTERS
  )
    throw new Error('Prepared changes exceed the supported source limit.');
  if (!changes.length) throw new Error(UNCHANGED_SOURCE);
  return changes;
}

const contents = (files: readonly SourceFile[]) =>
  new Map(files.map(({ path, content }) => [path, content]));

async function checkedOut(dir: string) {
  const git = await gitLibrary();
  return {
    revision: await git.resolveRef({ fs, dir, ref: 'HEAD' }),
    branch: (await git.currentBranch({ fs, dir })) ?? null,
  };
}
