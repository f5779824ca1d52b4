/*
 * Puts together the parts that fetch, adopt and read website copies, and offers them as one
 * object. Requests of unknown shape come in through handle, which parses them and passes them on
 * by action; the other methods take their values directly. Both ways lead to the same functions,
 * which share one list file, one queue and one memory of the cloud's answers.
 */
import { websiteSourceRequest } from '../../../shared/bridge/index.ts';
import type { Session } from '../../account/session/index.ts';
import { exclusiveQueue } from '../../base/files/index.ts';
import { createAdopting } from './adopting.ts';
import { readBindings } from './bindings.ts';
import { createBoundCopies } from './bound-copies.ts';
import type { CheckoutOptions, SourceCopy } from './checkout.ts';
import { createGetting } from './getting.ts';
import { searchSource, sourceFile, sourceTree } from './reading.ts';
import { createRepositoryAccess, remoteOf } from './repository-access.ts';
import { waitingCommit } from './waiting-commit.ts';

export { broughtFiles, noteActionsFiles } from './brought-files.ts';
export { checkoutGitHubSource } from './checkout.ts';
export { lastFromGitHub } from './downloaded-states.ts';
export { isInside } from './existing-copy.ts';
export { sourceFingerprint } from './fingerprint.ts';
export { chosenFolderMissing } from './getting.ts';
export { wordPressAround } from './in-place.ts';
export { committedText, isGitAtWork, ownCommits } from './own-versions.ts';
export { importThemeSource } from './theme-import.ts';
export type { WaitingCommit } from './waiting-commit.ts';
export { ALSO_BRINGS } from './way-to-github.ts';

interface WebsiteSourcesOptions {
  /** The list of the copies on this computer. */
  file: string;
  /** New copies lie below it. */
  workspaceRoot: string;
  /**
   * Asked anew at each use, since another person may have signed in meanwhile.
   */
  session: () => Session | undefined;
  /**
   * Has to put the copy below the folder it gets as cwd, not into that folder itself; otherwise
   * get throws and records nothing.
   */
  checkout: (options: CheckoutOptions) => Promise<SourceCopy>;
  showInFolder: (path: string) => void;
}

/** The copies of websites' own repositories on this computer, each bound to the person who got it. */
export function createWebsiteSources(options: WebsiteSourcesOptions) {
  const { file, workspaceRoot, session, checkout, showInFolder } = options;
  const access = createRepositoryAccess(session);
  const copies = createBoundCopies(file, access);
  // Getting rewrites the whole list of bindings with one entry replaced, so two overlapping runs
  // could drop each other's entry. That is why the queue is made once here and handed to adopting
  // as well, not made in each part.
  const list = { file, inTurn: exclusiveQueue(), access, copies };
  const { get, destination } = createGetting({ ...list, workspaceRoot, checkout });
  const { usable, status, describe } = copies;

  async function handle(request: unknown) {
    // A request that doesn't fit throws here, before anything is touched. What remains in asked is
    // the action with its own fields.
    const { orgId, siteId, ...asked } = websiteSourceRequest.parse(request);
    const site = { orgId, siteId };
    // Left as a function, so that a search for nothing but spaces never has to look for the copy
    // or list its files.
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
        // The copy is awaited first: if there is no usable one, the error reaches the caller and
        // no folder is opened.
        showInFolder((await usable(site)).path);
        return { shown: true };
      case 'get':
        // Without a signal of its own, the checkout stops with the person's session. Without
        // update, a usable copy is left as it is and only its status comes back.
        return get(site, asked.address, undefined, { update: asked.update });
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
    // Never updates: where a usable copy exists, this gives its status, and the address only
    // matters for naming a new folder.
    get: (orgId: string, siteId: string, address?: string, signal?: AbortSignal) =>
      get({ orgId, siteId }, address, signal),
    waitingCommit: (orgId: string, siteId: string, paths: readonly string[], signal: AbortSignal) =>
      waitingCommit(copies, { orgId, siteId }, paths, signal),
    /** For another folder than the former one, which may be missing. */
    getToMove: (orgId: string, siteId: string, address: string) =>
      get({ orgId, siteId }, address, undefined, { isMoving: true }),
    /** Where the files of the signed-in person's websites lie. */
    async folders() {
      const person = access.signedIn();
      // The same user ID isn't enough: the remote contains the origin of the session, so copies
      // that were got through another origin are left out. Whether the folders still exist isn't
      // checked here.
      return (await readBindings(file)).filter(
        (one) => one.userId === person.userId && one.remote === remoteOf(one, person),
      );
    },
    ...createAdopting(list),
    destination,
    /** The next person asks the cloud for themselves. */
    forget: access.forget,
  };
}
export type WebsiteSources = ReturnType<typeof createWebsiteSources>;
