import fs from 'node:fs';
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import { atomicFile, readRecord, standingAt } from '../../base/files/index.ts';
import { gitLibrary } from '../context/index.ts';

const websiteSourceBinding = z.strictObject({
  userId: z.string().min(1).max(200),
  orgId: z.uuid(),
  siteId: z.uuid(),
  /** Of the working copy. */
  path: z.string().min(1).max(4096),
  repository: z.string().regex(/^[\w.-]+\/[\w.-]+$/),
  /** GitHub's own id, which outlasts a new name. */
  repositoryId: z.string().optional(),
  remote: z.url(),
  /** The person's own folder was attached, and nothing was downloaded. */
  adopted: z.literal(true).optional(),
  boundAt: z.string(),
});
export type WebsiteSourceBinding = z.infer<typeof websiteSourceBinding>;

export async function readBindings(file: string): Promise<WebsiteSourceBinding[]> {
  return (await standingAt(file)) ? readRecord(z.array(websiteSourceBinding), file) : [];
}

export async function saveBindings(file: string, list: readonly WebsiteSourceBinding[]) {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await atomicFile(file, `${JSON.stringify(list, null, 2)}\n`);
}

const spelling = (path: string) => path.normalize().toLowerCase();

/**
 * A folder's path as the disk has it. Agents write capitals and accents in their own way, which Macs and Windows take for
 * the same; where a comparison of both then looks for links, it would find one.
 */
export async function asStored(folder: string): Promise<string> {
  const real = await realpath(folder).catch(() => folder);
  return spelling(real) === spelling(folder) ? real : folder;
}

/** What a website's repository is at the moment. */
export interface CurrentRepository {
  repository: string;
  repositoryId: string | undefined;
  /** Where people get it without Trellane. */
  address: string | undefined;
}

/** Why a bound folder is the website's copy no more; nothing while it is. */
export async function problemOf(
  binding: WebsiteSourceBinding,
  now: CurrentRepository,
): Promise<string | undefined> {
  const { path } = binding;
  const isSame = now.repositoryId
    ? binding.repositoryId === now.repositoryId
    : !binding.repositoryId && binding.repository === now.repository;
  if (!isSame) return 'The website now uses another repository. Get its files again.';
  const folder = await lstat(path).catch(() => undefined);
  if (!folder) return 'The folder was moved or deleted. Get the files again.';
  if (!folder.isDirectory()) return 'The folder is no longer a plain folder. Get the files again.';
  if ((await realpath(path)) !== resolve(path))
    return 'The folder is reached through a link. Get the files again.';
  const git = await lstat(join(path, '.git')).catch(() => undefined);
  if (!git?.isDirectory())
    return 'The folder is no longer a Git working copy. Get the files again.';
  const origin = await originOf(path);
  const ways = [binding.remote, ...(binding.adopted ? ownAddresses(binding, now) : [])];
  if (!origin || !ways.some((way) => way.toLowerCase() === withoutUser(origin).toLowerCase()))
    return 'The folder points at another repository. Get the files again.';
}

/** Whether Git reaches the repository from the copy by the person's own way, on which it can push, too. */
export async function hasOwnWay({ path, remote }: WebsiteSourceBinding): Promise<boolean> {
  const origin = await originOf(path);
  return origin !== undefined && withoutUser(origin).toLowerCase() !== remote.toLowerCase();
}

async function originOf(dir: string): Promise<string | undefined> {
  const git = await gitLibrary();
  return git.getConfig({ fs, dir, path: 'remote.origin.url' }).catch(() => undefined);
}

/** Whoever clones by HTTP may have their name in the address. */
const withoutUser = (address: string) => address.replace(/^(https?:\/\/)[^/@]*@/i, '$1');

/** By which a person clones the repository themselves: from GitHub, or from the service while it keeps them itself. */
const ownAddresses = (
  { remote, repository: before }: WebsiteSourceBinding,
  now: CurrentRepository,
) => {
  const { hostname } = new URL(now.address ?? 'https://github.com');
  // GitHub lets a clone go on under the name that it was made with.
  return [before, now.repository]
    .flatMap((repository) => [
      new URL(`/github/${repository}`, remote).href,
      ...(now.address ? [new URL(`/${repository}`, now.address).href] : []),
      ...['github.com', hostname].flatMap((host) => [
        `https://${host}/${repository}`,
        `ssh://git@${host}/${repository}`,
        `git@${host}:${repository}`,
      ]),
    ])
    .flatMap((address) => [address, `${address}.git`]);
};
