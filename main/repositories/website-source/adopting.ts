/*
 * Binds a website to a folder that the person already has, or moves an existing binding to an
 * identical copy. Both run through the shared turn of the source list and end by saving the whole
 * list of bindings. What was checked at the start is checked again just before the save, because
 * the folder, the account or the repository may change during the waits. Until that save the
 * former binding stands.
 */
import { isAbsolute, resolve } from 'node:path';
import { SafeToolError } from '../../base/errors/index.ts';
import {
  asStored,
  problemOf,
  readBindings,
  saveBindings,
  type WebsiteSourceBinding,
} from './bindings.ts';
import { isOf, MISSING } from './bound-copies.ts';
import { headOf, isInside } from './existing-copy.ts';
import { sourceFingerprint } from './fingerprint.ts';
import { remoteOf, type Site } from './repository-access.ts';
import type { SourceList } from './source-list.ts';

type Candidate = { path: string; repository: string };

const OTHERS = 'This source folder is already bound to another website or account.';

/** Binds websites to folders that are on this computer already. */
export function createAdopting({ file, inTurn, access, copies }: SourceList) {
  /** Whether the files of another website lie there, or those that another person here works in. */
  async function isOthers(site: Site, folder: string) {
    const isOwn = isOf(site, access.signedIn());
    // The same folder may be bound again by the same person for the same website; any other
    // binding of this path makes it taken.
    return (await readBindings(file)).some((other) => !isOwn(other) && other.path === folder);
  }

  /** Binds a folder that the person has already. */
  function adopt(
    site: Site,
    named: string,
    signal: AbortSignal,
    admit: (candidate: Candidate & { bound: true }) => void | Promise<void>,
  ) {
    // The path is taken as the disk spells it before anything is compared. Access is then
    // authorized twice, here and again shortly before the save.
    return inTurn(async () => {
      const folder = await asStored(named);
      access.forget();
      const now = await access.authorize(site, signal);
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
      // Runs twice, so the caller's admit is asked twice as well and has to bear that. It throws
      // at the first thing that does not hold.
      const validate = async () => {
        signal.throwIfAborted();
        // The path must be absolute and already resolved: /a/../b is refused, because it resolves
        // to /b.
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
      if (await isOthers(site, folder)) throw new SafeToolError(OTHERS);
      access.forget();
      const again = await access.authorize(site, signal);
      // The candidate was built from the first answer; another person or repository by now would
      // make it wrong.
      if (again.person !== person || again.repository !== repository)
        throw new SafeToolError('The website repository changed.');
      await validate();
      person.signal.throwIfAborted();
      // The new binding takes the place of the person's former one for this website, and the
      // others stay in the list.
      await saveBindings(file, [...list.filter((other) => !isOwn(other)), candidate]);
      return copies.status(site, signal);
    });
  }

  /** Leads the binding to a copy of the folder that says the same. Neither folder is moved or removed. */
  function rebind(
    site: Site,
    folder: string,
    signal: AbortSignal,
    beforeCommit: () => void | Promise<void>,
  ) {
    // Taken before the turn comes. If this session ends while the work waits, the check below
    // throws instead of going on for somebody else.
    const person = access.signedIn();
    const check = () => {
      signal.throwIfAborted();
      person.signal.throwIfAborted();
    };
    // Gives the binding as it stands now, and throws if there is none or if its folder has a
    // problem. It is called at the start and again once the folders have been compared.
    const bindingNow = async () => {
      access.forget();
      const { bound, problem, ...now } = await copies.copy(site, signal);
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
      // Nothing to switch, so the caller's beforeCommit is not run.
      if (path === bound.path) return copies.status(site, signal);
      // Tested both ways, since either folder could lie in the other; a copy inside its source
      // would also change what is being compared.
      if (isInside(bound.path, path) || isInside(path, bound.path))
        throw new SafeToolError('The source and destination must be separate folders.');
      if (await isOthers(site, path)) throw new SafeToolError(OTHERS);
      const candidate = { ...bound, path, boundAt: new Date().toISOString() };
      // The new folder has to meet the same conditions as the bound one, with the repository just
      // read.
      const problem = await problemOf(candidate, before);
      if (problem) throw new SafeToolError(problem);
      const prints = async () => [
        await sourceFingerprint(bound.path, signal),
        await sourceFingerprint(path, signal),
      ];
      const [from, to] = await prints();
      check();
      // Compared before the caller is asked to commit, so a copy that differs ends here with the
      // binding untouched.
      if (from !== to)
        throw new SafeToolError(
          'The new copy does not preserve all source files and Git history. The original binding is unchanged.',
        );
      // Takes both fingerprints anew and holds each against the first one of the source. An equal
      // change in both folders is therefore noticed, too.
      const stays = async () => (await prints()).every((print) => print === from);
      const now = await bindingNow();
      // The time of binding is compared as well, because a binding renewed in the meantime may
      // have the same path and repository.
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
      // The caller's step above may take time or touch files, so the folders are compared a last
      // time after it.
      if (!(await stays()))
        throw new SafeToolError(
          'The source changed before switching. Existing folders were preserved.',
        );
      check();
      // The entry is exchanged in its place, so the order and the other bindings remain.
      await saveBindings(
        file,
        list.map((other) => (isOf(site, person)(other) ? candidate : other)),
      );
      return copies.status(site, signal);
    });
  }

  return { adopt, rebind, isOthers };
}
