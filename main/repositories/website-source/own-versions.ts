import fs from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readableText } from '../../../shared/cloud/index.ts';
import { standingAt } from '../../base/files/index.ts';
import { gitLibrary } from '../context/index.ts';
import { downloadedStates, downloadedTips } from './downloaded-states.ts';
import { headOf } from './existing-copy.ts';

/** While Git has one of them it may have put files away, and brings them back. */
const UNDER_WAY = [
  'index.lock',
  'rebase-merge',
  'rebase-apply',
  'MERGE_HEAD',
  'MERGE_AUTOSTASH',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
];

/** Somebody commits, joins or moves commits in a copy at the moment, or has to go on with that. */
export async function isGitAtWork(dir: string): Promise<boolean> {
  const found = await Promise.all(UNDER_WAY.map((name) => standingAt(join(dir, '.git', name))));
  return found.some(Boolean);
}

/** The text of a file as a commit has it, or the one that is checked out; null where it has none there. */
export async function committedText(
  dir: string,
  path: string,
  commit = 'HEAD',
): Promise<string | null> {
  const git = await gitLibrary();
  const found = await git
    .resolveRef({ fs, dir, ref: commit })
    .then((oid) => git.readBlob({ fs, dir, oid, filepath: path }))
    .catch(() => undefined);
  return (found && readableText(Buffer.from(found.blob))) ?? null;
}

/** What a person has committed or stashed in a copy and GitHub doesn't have, as far as is known there: commits by Git's names. */
export async function ownCommits(dir: string): Promise<ReadonlyMap<string, string>> {
  const git = await gitLibrary();
  const named = new Map<string, string>();
  for (const branch of await git.listBranches({ fs, dir }))
    named.set(branch, await git.resolveRef({ fs, dir, ref: `refs/heads/${branch}` }));
  const { revision, branch } = await headOf(dir);
  if (revision && !branch) named.set('HEAD', revision);
  const stashed = await readFile(join(dir, '.git/logs/refs/stash'), 'utf8').catch(() => '');
  for (const [number, line] of stashed.trim().split('\n').reverse().entries()) {
    const [, commit = ''] = line.split(' ');
    const name = `stash@{${number}}`;
    const { parent = [] } =
      (await git.readCommit({ fs, dir, oid: commit }).catch(() => null))?.commit ?? {};
    if (!parent.length) continue;
    named.set(name, commit);
    // New files that were stashed, too.
    if (parent[2]) named.set(`${name}^3`, parent[2]);
  }
  const published = new Set([...(await downloadedStates(dir)), ...(await downloadedTips(dir))]);
  return new Map([...named].filter(([, commit]) => !published.has(commit)));
}
