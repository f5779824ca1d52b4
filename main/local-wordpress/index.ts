import { type LocalWordPress, localApi } from '../local-app/index.ts';
import { LocalWordPressRuntimes } from '../local-runtime/index.ts';
import { discoverLocalSites } from './discovery.ts';

interface LocalWordPressPlaces {
  /** Of the person whose Local app it is. */
  home: string;
  sandboxLauncher: string;
}

/** Websites on this computer over the Local app. One owner of all that run, for the life of this app. */
export function macosLocalWordPress({
  home,
  sandboxLauncher,
}: LocalWordPressPlaces): LocalWordPress {
  const runtimes = new LocalWordPressRuntimes({ sandboxLauncher });
  return {
    stop: () => runtimes.stop(),
    running: (authority) => runtimes.running(authority),
    discover: (website, signal, boundSourcePath) =>
      discoverLocalSites(
        home,
        { ...website, boundSourcePath },
        (payload) => localApi(home, payload, signal),
        signal,
      ),
  };
}
