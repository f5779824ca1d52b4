import fs from 'node:fs';
import { shellWord } from '../../../shared/shell-word.ts';
import { absentFiles, gitLibrary, listCommit } from '../context/index.ts';
import type { BoundCopies } from './bound-copies.ts';
import { versionsOfActions } from './brought-files.ts';
import { fetchNewest } from './checkout.ts';
import { lastFromGitHub } from './downloaded-states.ts';
import { headOf } from './existing-copy.ts';
import { unpublishedFiles } from './own-work.ts';
import { endpointOf, type Site } from './repository-access.ts';

/** A commit of the person's own that GitHub doesn't have yet. */
export interface WaitingCommit {
  /** The folder of the copy. */
  folder: string;
  commit: string;
  /** What it has changed, of the files that were asked for. */
  path: string;
  /** Brings it to GitHub, from that folder: Git can't push by the way on which the copy came. */
  command: string;
}

/** Finds what waits on the website's own branch and has changed one of these files. */
export async function waitingCommit(
  copies: BoundCopies,
  site: Site,
  paths: readonly string[],
  signal: AbortSignal,
): Promise<WaitingCommit | undefined> {
  const { bound, branch: wanted, address, person } = await copies.copy(site, signal);
  if (!bound) return undefined;
  const { path: dir } = bound;
  const { revision, branch } = await headOf(dir);
  if (!revision || !branch || branch !== (wanted ?? branch)) return undefined;
  const since = await lastFromGitHub(dir);
  if (since === revision) return undefined;
  const newest = await fetchNewest(dir, branch, { endpoint: endpointOf(site), person, signal });
  const waiting = await unpublishedFiles(dir, { tip: revision, newest, since });
  if (!waiting?.size) return undefined;
  const { files: here } = await listCommit(dir, revision);
  // Whoever commits everything commits what Actions have changed, too.
  const versions = await versionsOfActions(dir);
  const isOwn = (path: string) => !versions[path]?.includes(here.get(path)?.oid ?? '');
  const path = paths.find((one) => waiting.has(one) && isOwn(one));
  if (path === undefined) return undefined;

  const git = await gitLibrary();
  const log = { fs, dir, ref: revision, filepath: path, depth: 1, force: true };
  const [changed] = await git.log(log).catch(() => []);
  const { files: there } = await listCommit(dir, newest);
  // New files that Actions have brought here would be in Git's way.
  const come = [...there.keys()].filter((one) => !here.has(one));
  const absent = new Set(absentFiles(dir, come));
  const known = come.filter((one) => !absent.has(one)).map(shellWord);
  const way = [address ?? `https://github.com/${bound.repository}`, branch]
    .map(shellWord)
    .join(' ');
  return {
    folder: dir,
    commit: (changed?.oid ?? revision).slice(0, 10),
    path,
    command: [
      ...(known.length ? [`git add ${known.join(' ')}`] : []),
      `git pull --rebase --autostash ${way}`,
      `git push ${way}`,
    ].join(' && '),
  };
}
