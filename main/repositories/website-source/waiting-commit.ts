import fs from 'node:fs';
import { gitLibrary, listCommit } from '../context/index.ts';
import { hasOwnWay } from './bindings.ts';
import type { BoundCopies } from './bound-copies.ts';
import { versionsOfActions } from './brought-files.ts';
import { fetchNewest } from './checkout.ts';
import { lastFromGitHub } from './downloaded-states.ts';
import { headOf } from './existing-copy.ts';
import { unpublishedFiles } from './own-work.ts';
import { addressOf, endpointOf, type Site } from './repository-access.ts';
import { wayToGitHub } from './way-to-github.ts';

/** A commit of the person's own that GitHub doesn't have yet. */
export interface WaitingCommit {
  /** The folder of the copy. */
  folder: string;
  commit: string;
  /** What it has changed, of the files that were asked for. */
  path: string;
  /** Brings it to GitHub, from that folder. */
  command: string;
}

/** Finds what waits on the website's own branch and has changed one of these files. */
export async function waitingCommit(
  copies: BoundCopies,
  site: Site,
  paths: readonly string[],
  signal: AbortSignal,
): Promise<WaitingCommit | undefined> {
  const { bound, branch: wanted, person, ...repository } = await copies.copy(site, signal);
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

  const address = (await hasOwnWay(bound)) ? 'origin' : addressOf(repository);
  const git = await gitLibrary();
  const log = { fs, dir, ref: revision, filepath: path, depth: 1, force: true };
  const [changed] = await git.log(log).catch(() => []);
  return {
    folder: dir,
    commit: (changed?.oid ?? revision).slice(0, 10),
    path,
    command: await wayToGitHub(dir, { revision, branch, newest, address }),
  };
}
