import { SCHEME } from '../../../shared/product.ts';

export interface LinkReceivers {
  /** Whether a link leads a person on from a sign-up or an invitation: it goes before all others. */
  isHandOff: (link: string) => boolean;
  /** Each looks whether a link is meant for it. */
  receivers: readonly ((link: string) => Promise<unknown>)[];
}

/**
 * Links of the app's own scheme: the end of a browser sign-in, or a hand-off from the cloud's pages. They come before
 * anybody is there to receive them, and wait.
 */
export function createLinks(ready: () => Promise<LinkReceivers>) {
  async function open(links: readonly string[]) {
    const { isHandOff, receivers } = await ready();
    const link = links.find(isHandOff) ?? links[0];
    if (link) for (const receive of receivers) void receive(link).catch(() => {});
  }
  return {
    open: (link: string) => open([link]),
    /** Outside macOS the system hands a link over as an argument of a start. */
    openAmong(launchArguments: readonly string[]) {
      const links = launchArguments.filter((value) => value.startsWith(`${SCHEME}:`));
      if (links.length) void open(links);
    },
  };
}
