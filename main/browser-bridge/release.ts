import { type ExtensionRelease, release, storePage } from '../../shared/extension-release.ts';
import { isExtensionId } from './extension-id.ts';

const STORE_ORIGIN = 'https://chromewebstore.google.com';

interface StoreListing {
  extensionId: string;
  url: string;
}

/** Everything that the app knows of its extension. */
export interface Extension {
  /** The package for loading by hand, and where it is downloaded from. */
  release: ExtensionRelease & { url: string };
  identity: { storeExtensionId: string };
  browserStoreListing: StoreListing;
}

/** The extension that this build was made with, as the cloud service hands it out. */
export const carriedExtension = (cloudOrigin: string): Extension => ({
  release: { ...release, url: new URL(release.path, cloudOrigin).href },
  // Until the store has it, the package for loading by hand stands for both.
  identity: { storeExtensionId: release.extensionId },
  browserStoreListing: { extensionId: release.extensionId, url: storePage },
});

export const allowedIds = ({ release, identity }: Extension) => [
  ...new Set([identity.storeExtensionId, release.extensionId]),
];

/** The extension's page in the store; nothing where the listing names another extension or place. */
export function browserInstallUrl(listing: StoreListing, extensionId: string): string | null {
  if (!isExtensionId(extensionId) || extensionId !== listing.extensionId) return null;
  if (!URL.canParse(listing.url)) return null;
  const url = new URL(listing.url);
  const isListing =
    url.href === STORE_ORIGIN + url.pathname &&
    new RegExp(`^/detail/[a-z0-9-]+/${extensionId}$`).test(url.pathname);
  return isListing ? url.href : null;
}
