import { SCHEME } from '../../../shared/product.ts';

interface LinksOptions {
  /** Before, nobody can tell who is signed in: the system does not open its secrets yet. */
  ready: Promise<unknown>;
  /** Whether a link leads a person on from a sign-up or an invitation: it goes before all others. */
  isHandOff: (link: string) => boolean;
  /** Each looks whether a link is meant for it. */
  receivers: readonly ((link: string) => Promise<unknown>)[];
}

/** Links of the app's own scheme: the end of a browser sign-in, or a hand-off from the cloud's pages. */
export function createLinks({ ready, isHandOff, receivers }: LinksOptions) {
  async function open(link: string) {
    await ready;
    for (const receive of receivers) void receive(link).catch(() => {});
  }
  return {
    open,
    /** Outside macOS the system hands a link over as an argument of a start. */
    openAmong(launchArguments: readonly string[]) {
      const links = launchArguments.filter((value) => value.startsWith(`${SCHEME}:`));
      const link = links.find(isHandOff) ?? links[0];
      if (link) void open(link);
    },
  };
}
