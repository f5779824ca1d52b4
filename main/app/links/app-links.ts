import { SCHEME } from '../../../shared/product.ts';

interface LinksOptions {
  /** Whether a link leads a person on from a sign-up or an invitation: it goes before all others. */
  isHandOff: (link: string) => boolean;
  /** Each looks whether a link is meant for it. */
  receivers: readonly ((link: string) => Promise<unknown>)[];
}

/** Links of the app's own scheme: the end of a browser sign-in, or a hand-off from the cloud's pages. */
export function createLinks({ isHandOff, receivers }: LinksOptions) {
  function open(link: string) {
    for (const receive of receivers) void receive(link).catch(() => {});
  }
  return {
    open,
    /** Outside macOS the system hands a link over as an argument of a start. */
    openAmong(launchArguments: readonly string[]) {
      const links = launchArguments.filter((value) => value.startsWith(`${SCHEME}:`));
      const link = links.find(isHandOff) ?? links[0];
      if (link) open(link);
    },
  };
}
