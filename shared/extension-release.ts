import { release as packed } from 'virtual:extension-release';
import { PRODUCTION_ORIGIN } from './product.ts';

/** One release of the browser extension, as this build has packed it. No other package is taken for it. */
export interface ExtensionRelease {
  channel: 'unpacked-preview';
  version: string;
  extensionId: string;
  /** Where the cloud service hands it out. */
  path: string;
  /** Of the whole archive. */
  sha256: string;
  bytes: number;
  /** The digest of each file. */
  files: Readonly<Record<string, string>>;
}

/** The id follows from the key in the extension's manifest. */
export const release: ExtensionRelease = {
  ...packed,
  extensionId: 'iflphgdcmanfnjjblmadkfefoebcgkhj',
};

/** The extension's page in the Chrome Web Store, once it has one. */
export const storePage = '';

/** Where a person adds the extension; also without a session. */
export const EXTENSION_PAGE = '/browser-extension';

/** The extension's page in the store, or our own while it has none there. */
export const registrationExtensionUrl = storePage || PRODUCTION_ORIGIN + EXTENSION_PAGE;

/** Whether a sentence, in English, asks a person for the extension: the way to get it then stands beside it. */
export const asksForExtension = (sentence: string) =>
  /\b(?:open|enable|update)\b[^.]*(?:browser bridge|extension|Chrome’s toolbar)/i.test(sentence);
