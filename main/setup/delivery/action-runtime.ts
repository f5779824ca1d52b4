/*
 * Pins the local website that an Action works on and gives back a handle for checking later that
 * nothing has moved. One pass reads the setup in force, brings the website up, reads the bound Git
 * folder and reads the setup again, and sums up the result as an identity string. The first pass
 * fixes that string, and `recheck` runs the whole pass again and compares. The two shapes that the
 * runtime can answer with, a bound website and a prepared one, are first brought into one common
 * form.
 */
import { isAbsolute, relative, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type DeliveryMode, localRoute, NO_LOCAL_ROUTE } from '../../../shared/cloud/index.ts';
import {
  isLocalRouterUrl,
  type LocalPreparationResult,
  preparedFolder,
} from '../../local/app/index.ts';
import {
  type ActiveRuntime,
  ensureRuntime,
  type LocalRuntimeParts,
  readActiveSetup,
} from './active-runtime.ts';

interface Shown {
  provider: string;
  siteId: string;
  url: string;
  wordpressPath: string;
  checkedAt: string;
  /** By which a website is known to be the same one. */
  mark: string;
  /** Where the source was when the website was found by it. */
  boundSource?: string;
}

/**
 * The local website on which an Action is prepared. It is pinned: checking it again fails as soon as the setup, the
 * source or the website is another one.
 */
export async function pinActionRuntime(
  parts: LocalRuntimeParts,
  place: { orgId: string; siteId: string },
  signal: AbortSignal,
) {
  const person = parts.session();
  if (!person) throw new Error('Sign in before preparing local website work.');
  // Runs after the awaited steps, because the call may be stopped or the person's session may end
  // during a wait. The session is the one taken at the start, not a newer one.
  const check = () => {
    signal.throwIfAborted();
    if (person.signal.aborted) throw new Error('The local Action account changed.');
  };

  // The caller names the error for a route that is no longer in force, since the same reading
  // serves at the start and at the end of a pass.
  const activeSetup = async (otherwise: string) => {
    const { setup, pendingLocal } = await readActiveSetup(parts, person, place);
    check();
    if (!setup?.owned || setup.state !== 'active' || !localRoute(setup.target.mode))
      throw new Error(otherwise);
    if (pendingLocal)
      throw new Error('Finish the pending Local workflow setup before this Action.');
    return setup;
  };

  async function look() {
    check();
    const setup = await activeSetup(NO_LOCAL_ROUTE);
    const shown = shownBy(await ensureRuntime(parts, place, signal));
    check();
    const source = await parts.sources.status(place.orgId, place.siteId, signal);
    check();
    if (!source.bound)
      throw new Error(
        'Connect this website’s Git folder through workflow setup before preparing the Action.',
      );
    const { path, repository } = source;
    if (shown.boundSource !== undefined && shown.boundSource !== path)
      throw new Error('The local source binding changed during this Action.');
    // The folder has to lie in the website's WordPress folder. From `/a/public`,
    // `/a/public/wp-content` gives `wp-content` and passes, while `/a/other` gives `../other` and
    // is refused. On Windows, a folder on another drive gives an absolute path.
    const way = relative(shown.wordpressPath, path);
    if (resolve(path) !== path || way.startsWith('..') || isAbsolute(way))
      throw new Error(
        'The bound Git folder is outside this verified Local website. Continue workflow setup.',
      );
    // Starting the website takes time, so the setup is read a second time and has to be equal in
    // every field.
    const again = await activeSetup('The Local workflow access changed during this Action.');
    if (!isDeepStrictEqual(again, setup))
      throw new Error(
        'The Local workflow changed during verification. Existing files were preserved.',
      );
    const { siteId, mark, wordpressPath, url } = shown;
    // Its commits and branches are the person's, who goes on working there.
    const bound = { path, repository };
    // `checkedAt` stays out of the identity: a later check of the same website may carry a newer
    // time and still match.
    const identity = JSON.stringify({ setup, source: bound, siteId, mark, wordpressPath, url });
    return { identity, shown, source: bound, mode: setup.target.mode satisfies DeliveryMode };
  }

  const { identity, shown, source, mode } = await look();
  const { provider, siteId, url, wordpressPath, checkedAt } = shown;
  return {
    provider,
    mode,
    siteId,
    url,
    wordpressPath,
    sourcePath: source.path,
    repository: source.repository,
    checkedAt,
    async recheck(): Promise<string> {
      const now = await look();
      if (now.identity !== identity)
        throw new Error(
          'The Local runtime or source binding changed during this Action. Existing work was preserved.',
        );
      return now.shown.url;
    },
  };
}

function shownBy(found: ActiveRuntime | undefined): Shown {
  // Only a bound website has `kind`. A note on it means that it couldn't be started again, so that
  // becomes the error.
  if (found && 'kind' in found) {
    const { binding, wordpressPath, sourcePath, checkedAt, note } = found;
    if (note !== undefined) throw new Error(note);
    const { provider, siteId, url, binding: mark } = binding;
    return { provider, siteId, url, wordpressPath, checkedAt, mark, boundSource: sourcePath };
  }
  return preparedSite(found && 'destination' in found ? found : undefined);
}

function preparedSite(found: LocalPreparationResult | undefined): Shown {
  const { site, configuration, localRuntime } = found ?? {};
  if (found?.state !== 'created' || !site || !configuration || !localRuntime)
    throw new Error(
      'The bound Local website is not running and verified. Continue its workflow setup.',
    );
  const url = new URL(localRuntime.url);
  // Only origins are compared: another path still matches, another host or port doesn't.
  const isSame = [site.url, configuration.url].every(
    (other) => new URL(other).origin === url.origin,
  );
  if (!isLocalRouterUrl(url) || !isSame)
    throw new Error('The verified Local preview identity changed.');
  return {
    provider: 'local',
    siteId: site.id,
    url: url.href,
    wordpressPath: preparedFolder(site.path),
    checkedAt: localRuntime.http.checkedAt,
    mark: configuration.importJobId,
  };
}
