import { mkdir, readdir } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { filled, websiteSourceRequests } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import type { Session } from '../../account/session/index.ts';
import { SafeToolError, WebsiteRepositoryRequired } from '../../base/errors/index.ts';
import { copyWhole, standingAt } from '../../base/files/index.ts';
import { problemOf, readBindings, saveBindings, type WebsiteSourceBinding } from './bindings.ts';
import { isOf } from './bound-copies.ts';
import {
  type CheckoutOptions,
  fetchNewest,
  REPOSITORY_CHANGED,
  type SourceCopy,
} from './checkout.ts';
import { headOf, isInside } from './existing-copy.ts';
import { updateInPlace, wordPressAround } from './in-place.ts';
import { refuseOwnWork } from './own-work.ts';
import {
  addressOf,
  endpointOf,
  type RepositoryAccess,
  readCloud,
  remoteOf,
  type Site,
} from './repository-access.ts';
import type { SourceList } from './source-list.ts';

const branchNames = websiteSourceRequests.branches.answer;

interface Wanted {
  /** Brings the newest version. */
  update?: boolean | undefined;
  /** Another folder was chosen, so that the former one may be missing. */
  isMoving?: boolean;
}

interface GettingOptions extends SourceList {
  /** New copies lie below it. */
  workspaceRoot: string;
  checkout: (options: CheckoutOptions) => Promise<SourceCopy>;
}

export const chosenFolderMissing = (folder: string) =>
  new SafeToolError(
    `The chosen folder ${folder} is not there. Connect its disk, or choose another folder. Nothing was changed.`,
  );

/** Brings websites' files to this computer, and newer versions of them. */
export function createGetting(options: GettingOptions) {
  const { file, inTurn, access, copies, workspaceRoot, checkout } = options;

  /** Named after the website, unless it may hold the files of another one, or those of another person. */
  async function folderFor(site: Site, owner: Session, address?: string) {
    const host = address && URL.canParse(address) ? new URL(address).hostname.toLowerCase() : '';
    const name = /^(?!\.)[a-z0-9.-]{1,100}$/.test(host) ? host : site.siteId;
    const folder = join(workspaceRoot, name);
    const isOwn = isOf(site, owner);
    const list = await readBindings(file);
    const inside = list.filter(({ path }) => path.startsWith(folder + sep));
    // Whoever has moved theirs has left the former copy there.
    const isLeft = !inside.length && !list.some(isOwn) && (await holdsCopy(folder));
    const own = hashOf(JSON.stringify([owner.userId, site.siteId])).slice(0, 8);
    return isLeft || !inside.every(isOwn) ? `${folder}-${own}` : folder;
  }

  /**
   * Gets the website's files unless a usable copy is there. An update puts the newest version beside it; in a website on
   * this computer, which runs with these files, it takes their place.
   */
  function get(
    site: Site,
    address?: string,
    signal?: AbortSignal,
    { update = false, isMoving = false }: Wanted = {},
  ) {
    const person = access.signedIn();
    const check = () => {
      if (person.signal.aborted) throw new Error('The local source or signed-in account changed.');
    };
    return inTurn(async () => {
      signal?.throwIfAborted();
      check();
      const present = await copies.copy(site, signal);
      check();
      const former = present.problem ? undefined : present.bound;
      if (former) {
        if (!update) return copies.status(site, signal);
        const isUpdated = await leaveOrUpdate(site, former, present, signal ?? person.signal);
        check();
        if (isUpdated) return copies.status(site, signal);
      } else if (present.bound && !isMoving) await demandDisk(present.bound);
      const folder = former ? dirname(former.path) : await folderFor(site, person, address);
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const made = await checkout({
        cwd: folder,
        endpoint: endpointOf(site),
        person,
        signal: signal ?? person.signal,
      });
      check();
      const now = await access.authorizeAnew(site, person, signal);
      const { repository, branch } = now;
      check();
      if (
        repository !== present.repository ||
        made.repository !== repository ||
        (branch && made.branch !== branch)
      )
        throw new Error(REPOSITORY_CHANGED);
      if (!isInside(folder, made.path) || made.path === folder)
        throw new Error('The website copy was not created where expected. Nothing was recorded.');
      const path = (await placedAgain(made.path, present.bound)) ?? made.path;
      const binding: WebsiteSourceBinding = {
        userId: person.userId,
        ...site,
        path,
        repository,
        repositoryId: now.repositoryId,
        remote: remoteOf(site, person),
        boundAt: new Date().toISOString(),
      };
      const problem = await problemOf(binding, now);
      if (problem) throw new Error(problem);
      const others = (await readBindings(file)).filter((other) => !isOf(site, person)(other));
      check();
      await saveBindings(file, [...others, binding]);
      const found = await copies.status(site, signal);
      const { localChanges, missingFiles } = made;
      return found.bound && localChanges !== undefined && made.revision === found.revision
        ? { ...found, localChanges, missingFiles }
        : found;
    });
  }

  /** A folder that the person has chosen may be on a disk that comes back, with work of their own. */
  async function demandDisk({ path }: WebsiteSourceBinding) {
    const folder = dirname(websiteAround(path));
    const isOurs = isInside(workspaceRoot, path);
    if (!isOurs && !(await standingAt(folder))) throw chosenFolderMissing(folder);
  }

  /** The folder that holds the website's copy, or that a new one would get. */
  async function destination(site: Site, address: string) {
    const person = access.signedIn();
    // Asked again and again while a website is being cloned, so the repository itself is left in peace.
    const found = await copies.copy(site).catch((error) => {
      if (error instanceof WebsiteRepositoryRequired) return undefined;
      throw error;
    });
    person.signal.throwIfAborted();
    return found?.bound && !found.problem ? found.bound.path : folderFor(site, person, address);
  }

  return { get, destination };
}

const holdsCopy = (folder: string) =>
  readdir(folder, { withFileTypes: true }).then(
    (found) => found.some((one) => one.isDirectory() && one.name.startsWith('website-source')),
    () => false,
  );

/** The folder of the website in the Local app that runs with these files: deleted there, it leaves the folder around it. */
const websiteAround = (path: string) =>
  path.replace(/([/\\]app[/\\][^/\\]+)?[/\\]wp-content[/\\].*$/, '');

/** A website on this computer runs with these files. Gone from there, they are placed where they were. */
async function placedAgain(from: string, former: WebsiteSourceBinding | undefined) {
  if (!former || (await standingAt(former.path))) return undefined;
  const folder = dirname(former.path);
  if (!(await wordPressAround(folder))) return undefined;
  await mkdir(folder, { recursive: true });
  await copyWhole(from, former.path);
  return former.path;
}

/** Makes sure that a copy may make way for a newer one, and brings it there itself where it has to stay in its place. */
async function leaveOrUpdate(
  site: Site,
  { adopted, path }: WebsiteSourceBinding,
  { person, branch, ...repository }: RepositoryAccess,
  signal: AbortSignal,
): Promise<boolean> {
  if (adopted) throw new Error('This is your own folder. Update it with Git; nothing was changed.');
  const wanted = branch ?? (await headOf(path)).branch ?? 'main';
  let fetched: Promise<string> | undefined;
  const newest = () => {
    fetched ??= fetchNewest(path, wanted, { endpoint: endpointOf(site), person, signal });
    return fetched;
  };
  const inReview = async () => {
    const place = filled(websiteSourceRequests.branches, { org: site.orgId, site: site.siteId });
    const { staging } = branchNames.parse(await readCloud(person, place.path, signal));
    return fetchNewest(path, staging, { endpoint: endpointOf(site), person, signal });
  };
  // Most websites have no such branch.
  const known = {
    newest,
    inReview: () => inReview().catch(() => undefined),
    branch: wanted,
    address: addressOf(repository),
  };
  await refuseOwnWork(path, known, signal);
  if (!(await wordPressAround(path))) return false;
  await updateInPlace(path, wanted, await newest());
  return true;
}
