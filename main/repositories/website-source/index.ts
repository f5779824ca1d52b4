import { mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { z } from 'zod';
import { type WebsiteSourceStatus, websiteSourceRequest } from '../../../shared/bridge/index.ts';
import { filled, objectId, websiteSourceRequests } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import {
  CloudRequestError,
  SafeToolError,
  WebsiteRepositoryRequired,
} from '../../base/errors/index.ts';
import { exclusiveQueue } from '../../base/files/index.ts';
import {
  asStored,
  type CurrentRepository,
  problemOf,
  readBindings,
  saveBindings,
  type WebsiteSourceBinding,
} from './bindings.ts';
import {
  type CheckoutOptions,
  fetchNewest,
  REPOSITORY_CHANGED,
  type SourceCopy,
} from './checkout.ts';
import { existingCopy, headOf, isInside, sourceHistory } from './existing-copy.ts';
import { sourceFingerprint } from './fingerprint.ts';
import { updateInPlace, wordPressAround } from './in-place.ts';
import { refuseOwnWork } from './own-work.ts';
import { searchSource, sourceFile, sourceTree } from './reading.ts';

export { checkoutGitHubSource } from './checkout.ts';
export { isInside } from './existing-copy.ts';
export { sourceFingerprint } from './fingerprint.ts';
export { wordPressAround } from './in-place.ts';
export { importThemeSource } from './theme-import.ts';

const ACCESS_MILLISECONDS = 60_000;
const MISSING = "The website's files are not on this computer yet.";

interface WebsiteSourcesOptions {
  /** The list of the copies on this computer. */
  file: string;
  /** New copies lie below it. */
  workspaceRoot: string;
  session: () => Session | undefined;
  checkout: (options: CheckoutOptions) => Promise<SourceCopy>;
  showInFolder: (path: string) => void;
}

interface Site {
  orgId: string;
  siteId: string;
}
interface Access extends CurrentRepository {
  /** When the cloud said so. */
  at: number;
  person: Session;
  branch: string | null;
}

const bindingAnswer = z.object({
  repository: z.string().nullish(),
  branch: z.string().nullish(),
  id: z.string().nullish(),
  address: z.string().nullish(),
});
const treeAnswer = z.object({
  revision: objectId,
  repository: z.string().optional(),
  branch: z.string().optional(),
});

const read = ({ api }: Session, path: string, signal?: AbortSignal) =>
  api(path, 'GET', undefined, undefined, signal);

/** The copies of websites' own repositories on this computer, each bound to the person who got it. */
export function createWebsiteSources(options: WebsiteSourcesOptions) {
  const { file, workspaceRoot, session, checkout, showInFolder } = options;
  const known = new Map<string, Access>();
  /** One at a time: they all change the one list. */
  const inTurn = exclusiveQueue();
  const keyOf = ({ orgId, siteId }: Site, { userId }: Session) => `${userId}:${orgId}:${siteId}`;
  const endpointOf = ({ orgId, siteId }: Site) =>
    filled(websiteSourceRequests.binding, { org: orgId, site: siteId }).path;
  const remoteOf = (site: Site, { origin }: Session) =>
    new URL(`${endpointOf(site)}/git`, origin).href;

  function signedIn(): Session {
    const person = session();
    if (!person) throw new Error('Sign in to Trellane first.');
    return person;
  }

  async function authorize(site: Site, signal?: AbortSignal): Promise<Access> {
    const person = signedIn();
    const key = keyOf(site, person);
    const recent = known.get(key);
    if (recent && Date.now() - recent.at < ACCESS_MILLISECONDS) return recent;
    const answer = await read(person, endpointOf(site), signal);
    const { repository, branch, id, address } = bindingAnswer.parse(answer);
    if (!repository) throw new WebsiteRepositoryRequired();
    const access = {
      at: Date.now(),
      person,
      repository,
      branch: branch ?? null,
      repositoryId: id ?? undefined,
      address: address ?? undefined,
    };
    known.set(key, access);
    return access;
  }

  const isOf =
    ({ orgId, siteId }: Site, { userId }: Session) =>
    (binding: WebsiteSourceBinding) =>
      binding.userId === userId && binding.orgId === orgId && binding.siteId === siteId;

  async function copy(site: Site, signal?: AbortSignal) {
    const access = await authorize(site, signal);
    const bound = (await readBindings(file)).find(isOf(site, access.person));
    const problem =
      bound &&
      (bound.remote === remoteOf(site, access.person)
        ? await problemOf(bound, access)
        : 'The folder belongs to another Trellane address.');
    return { ...access, bound, problem };
  }

  async function usable(site: Site) {
    const { bound, problem, repository } = await copy(site);
    if (problem) throw new Error(problem);
    if (!bound) throw new Error(MISSING);
    return { path: bound.path, adopted: bound.adopted, repository };
  }

  async function status(
    site: Site,
    signal?: AbortSignal,
    isSecond = false,
  ): Promise<WebsiteSourceStatus> {
    const began = Date.now();
    const { at, bound, problem, repository, branch, person } = await copy(site, signal);
    if (!bound || problem) {
      // Without a usable copy no other answer tells that another repository was chosen meanwhile.
      if (at < began && !isSecond) {
        known.delete(keyOf(site, person));
        return status(site, signal, true);
      }
      return { bound: false, repository, branch, ...(problem && { problem }) };
    }
    const head = await headOf(bound.path);
    const askAgain = async () => {
      known.delete(keyOf(site, person));
      return authorize(site, signal);
    };
    let isMoved = false;
    const tree = await read(person, `${endpointOf(site)}/tree`, signal).then(
      (answer) => treeAnswer.parse(answer),
      async (error) => {
        signal?.throwIfAborted();
        // The access may have ended, or another repository was chosen that holds no files yet.
        const isRefused = error instanceof CloudRequestError && error.status < 500;
        if (isRefused) isMoved = (await askAgain()).repository !== repository;
        return undefined;
      },
    );
    if (tree?.repository && tree.repository !== repository) isMoved = true;
    if (isMoved && !isSecond) {
      await askAgain();
      return status(site, signal, true);
    }
    const latest = isMoved ? null : (tree?.revision ?? null);
    const isOther = tree?.branch && head.branch && tree.branch !== head.branch;
    return {
      bound: true,
      repository,
      path: bound.path,
      branch: head.branch ?? null,
      revision: head.revision ?? '',
      latest,
      upToDate: latest === null || isOther ? null : latest === head.revision,
      history: await sourceHistory(bound.path),
    };
  }

  async function describe(site: Site, signal?: AbortSignal): Promise<WebsiteSourceStatus> {
    const found = await status(site, signal);
    if (!found.bound) return found;
    const wanted = signal ?? new AbortController().signal;
    const counted = await existingCopy(found.path, found.revision, wanted).catch(() => undefined);
    return { ...found, ...counted };
  }

  /** Named after the website, unless another one has that name already. */
  async function folderFor(site: Site, owner: Session, address?: string) {
    const host = address && URL.canParse(address) ? new URL(address).hostname.toLowerCase() : '';
    const name = /^(?!\.)[a-z0-9.-]{1,100}$/.test(host) ? host : site.siteId;
    const isTaken = (await readBindings(file)).some(
      (binding) =>
        !isOf(site, owner)(binding) && binding.path.startsWith(join(workspaceRoot, name) + sep),
    );
    return join(workspaceRoot, isTaken ? `${name}-${site.siteId.slice(0, 8)}` : name);
  }

  /**
   * Gets the website's files unless a usable copy is there. An update puts the newest version beside it; in a website on
   * this computer, which runs with these files, it takes their place.
   */
  function get(site: Site, address?: string, signal?: AbortSignal, update = false) {
    const person = signedIn();
    const check = () => {
      if (person.signal.aborted) throw new Error('The local source or signed-in account changed.');
    };
    return inTurn(async () => {
      signal?.throwIfAborted();
      check();
      const present = await copy(site, signal);
      check();
      const former = present.problem ? undefined : present.bound;
      if (former) {
        if (!update) return status(site, signal);
        const isUpdated = await leaveOrUpdate(site, former, present, signal ?? person.signal);
        check();
        if (isUpdated) return status(site, signal);
      }
      const folder = former ? dirname(former.path) : await folderFor(site, person, address);
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const made = await checkout({
        cwd: folder,
        endpoint: endpointOf(site),
        person,
        signal: signal ?? person.signal,
      });
      check();
      known.delete(keyOf(site, person));
      const now = await authorize(site, signal);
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
      const binding: WebsiteSourceBinding = {
        userId: person.userId,
        ...site,
        path: made.path,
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
      const found = await status(site, signal);
      const { localChanges, missingFiles } = made;
      return found.bound && localChanges !== undefined && made.revision === found.revision
        ? { ...found, localChanges, missingFiles }
        : found;
    });
  }

  type Candidate = { path: string; repository: string };

  /** Binds a folder that the person has already. */
  function adopt(
    site: Site,
    named: string,
    signal: AbortSignal,
    admit: (candidate: Candidate & { bound: true }) => void | Promise<void>,
  ) {
    return inTurn(async () => {
      const folder = await asStored(named);
      known.clear();
      const now = await authorize(site, signal);
      const { person, repository } = now;
      const candidate: WebsiteSourceBinding = {
        userId: person.userId,
        ...site,
        path: folder,
        repository,
        repositoryId: now.repositoryId,
        remote: remoteOf(site, person),
        adopted: true,
        boundAt: new Date().toISOString(),
      };
      const validate = async () => {
        signal.throwIfAborted();
        if (!isAbsolute(folder) || resolve(folder) !== folder || person.signal.aborted)
          throw new SafeToolError('The local source or signed-in account changed.');
        const problem = await problemOf(candidate, now);
        if (problem) throw new SafeToolError(problem);
        if (!(await headOf(folder)).revision)
          throw new SafeToolError(
            'The folder is no longer a Git working copy. Get the files again.',
          );
        await admit({ bound: true, path: folder, repository });
      };
      await validate();
      const isOwn = isOf(site, person);
      const list = await readBindings(file);
      if (list.some((other) => !isOwn(other) && other.path === folder))
        throw new SafeToolError(
          'This source folder is already bound to another website or account.',
        );
      known.clear();
      const again = await authorize(site, signal);
      if (again.person !== person || again.repository !== repository)
        throw new SafeToolError('The website repository changed.');
      await validate();
      person.signal.throwIfAborted();
      await saveBindings(file, [...list.filter((other) => !isOwn(other)), candidate]);
      return status(site, signal);
    });
  }

  /** Leads the binding to a copy of the folder that says the same. Neither folder is moved or removed. */
  function rebind(
    site: Site,
    folder: string,
    signal: AbortSignal,
    beforeCommit: () => void | Promise<void>,
  ) {
    const person = signedIn();
    const check = () => {
      signal.throwIfAborted();
      person.signal.throwIfAborted();
    };
    const bindingNow = async () => {
      known.clear();
      const { bound, problem, ...now } = await copy(site, signal);
      check();
      if (problem) throw new SafeToolError(problem);
      if (!bound) throw new SafeToolError(MISSING);
      return { ...now, bound };
    };
    return inTurn(async () => {
      const before = await bindingNow();
      const { bound, repository } = before;
      if (!folder || folder.length > 4096 || !isAbsolute(folder))
        throw new SafeToolError('Choose the full path of the copied source folder.');
      const path = resolve(folder);
      if (path === bound.path) return status(site, signal);
      if (isInside(bound.path, path) || isInside(path, bound.path))
        throw new SafeToolError('The source and destination must be separate folders.');
      const candidate = { ...bound, path, boundAt: new Date().toISOString() };
      const problem = await problemOf(candidate, before);
      if (problem) throw new SafeToolError(problem);
      const prints = async () => [
        await sourceFingerprint(bound.path, signal),
        await sourceFingerprint(path, signal),
      ];
      const [from, to] = await prints();
      check();
      if (from !== to)
        throw new SafeToolError(
          'The new copy does not preserve all source files and Git history. The original binding is unchanged.',
        );
      const stays = async () => (await prints()).every((print) => print === from);
      const now = await bindingNow();
      const isSame =
        now.repository === repository &&
        now.bound.path === bound.path &&
        now.bound.boundAt === bound.boundAt;
      if (!isSame || !(await stays()))
        throw new SafeToolError(
          'The source changed while preparing its new location. Read it again before switching.',
        );
      const list = await readBindings(file);
      await beforeCommit();
      if (!(await stays()))
        throw new SafeToolError(
          'The source changed before switching. Existing folders were preserved.',
        );
      check();
      await saveBindings(
        file,
        list.map((other) => (isOf(site, person)(other) ? candidate : other)),
      );
      return status(site, signal);
    });
  }

  /** The folder that holds the website's copy, or that a new one would get. */
  async function destination(site: Site, address: string) {
    const person = signedIn();
    // Asked again and again while a website is being cloned, so the repository itself is left in peace.
    const found = await copy(site).catch((error) => {
      if (error instanceof WebsiteRepositoryRequired) return undefined;
      throw error;
    });
    person.signal.throwIfAborted();
    return found?.bound && !found.problem ? found.bound.path : folderFor(site, person, address);
  }

  /** Makes sure that a copy may make way for a newer one, and brings it there itself where it has to stay in its place. */
  async function leaveOrUpdate(
    site: Site,
    { adopted, path }: WebsiteSourceBinding,
    { person, branch }: Access,
    signal: AbortSignal,
  ): Promise<boolean> {
    if (adopted)
      throw new Error('This is your own folder. Update it with Git; nothing was changed.');
    const wanted = branch ?? (await headOf(path)).branch ?? 'main';
    let fetched: Promise<string> | undefined;
    const newest = () => {
      fetched ??= fetchNewest(path, wanted, { endpoint: endpointOf(site), person, signal });
      return fetched;
    };
    await refuseOwnWork(path, newest, signal);
    if (!(await wordPressAround(path))) return false;
    await updateInPlace(path, wanted, await newest());
    return true;
  }

  async function handle(request: unknown) {
    const { orgId, siteId, ...asked } = websiteSourceRequest.parse(request);
    const site = { orgId, siteId };
    const tree = async () => {
      const { path, repository } = await usable(site);
      return sourceTree(path, repository);
    };
    switch (asked.action) {
      case 'status':
        return status(site);
      case 'tree':
        return tree();
      case 'reveal':
        showInFolder((await usable(site)).path);
        return { shown: true };
      case 'get':
        return get(site, asked.address, undefined, asked.update);
      case 'file':
        return sourceFile((await usable(site)).path, asked.path);
      case 'search':
        return searchSource(tree, asked.query);
    }
  }

  return {
    handle,
    status: (orgId: string, siteId: string, signal?: AbortSignal) =>
      status({ orgId, siteId }, signal),
    describe: (orgId: string, siteId: string, signal?: AbortSignal) =>
      describe({ orgId, siteId }, signal),
    get: (orgId: string, siteId: string, address?: string, signal?: AbortSignal) =>
      get({ orgId, siteId }, address, signal),
    adopt,
    rebind,
    destination,
    /** The next person asks the cloud for themselves. */
    forget: () => known.clear(),
  };
}
export type WebsiteSources = ReturnType<typeof createWebsiteSources>;
