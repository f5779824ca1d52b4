import { storePage } from '../../shared/extension-release.ts';
import { PRODUCTION_ORIGIN } from '../../shared/product.ts';

/** Where a person adds the extension; also without a session. */
export const EXTENSION_PAGE = '/browser-extension';

/** The extension's page in the store, or our own while it has none there. */
export const registrationExtensionUrl = storePage || PRODUCTION_ORIGIN + EXTENSION_PAGE;
