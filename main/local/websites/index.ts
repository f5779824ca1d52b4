import {
  type LocalPayload,
  type LocalWordPress,
  localApi,
  localResources,
  localSitePath,
  preparedFolder,
} from '../app/index.ts';
import { provisionLocalWordPress } from '../preparation/index.ts';
import { isLeft, LocalWordPressRuntimes } from '../runtime/index.ts';
import { discoverLocalSites, sitesInLocal } from './discovery.ts';

interface LocalWordPressPlaces {
  /** Of the person whose Local app it is. */
  home: string;
  localApp: string;
  sandboxLauncher: string;
  /** Where the Local app's router listens, if it isn't the usual port. */
  routerPort?: number;
}

/** Websites on this computer over the Local app. One owner of all that run, for the life of this app. */
export function macosLocalWordPress(places: LocalWordPressPlaces): Required<LocalWordPress> {
  const { home, localApp, sandboxLauncher, routerPort } = places;
  const runtimes = new LocalWordPressRuntimes({ sandboxLauncher, routerPort });
  const request = (payload: LocalPayload, signal?: AbortSignal) => localApi(home, payload, signal);
  return {
    provision: (step, signal, admit, keepAlive) =>
      provisionLocalWordPress(
        {
          home,
          resources: localResources(localApp),
          sandboxLauncher,
          startRuntime:
            keepAlive &&
            ((start) =>
              runtimes.start({ ...start, site: { ...start.site, home }, request, keepAlive })),
          stopRuntime: (sitePath) => runtimes.stopSite(sitePath),
        },
        step,
        { signal, admit },
      ),
    discover: (website, signal, boundSourcePath) =>
      discoverLocalSites(
        home,
        { ...website, boundSourcePath },
        (payload) => request(payload, signal),
        signal,
      ),
    running: (authority) => runtimes.running(authority),
    async isLeft(folder) {
      const sites = await sitesInLocal((payload) => request(payload));
      const path = sites
        .filter(({ status }) => status === 'running')
        .map((site) => localSitePath(home, site.path))
        .find((site) => folder.startsWith(`${preparedFolder(site)}/`));
      return path !== undefined && isLeft(path);
    },
    stop: () => runtimes.stop(),
  };
}
