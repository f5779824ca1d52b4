/** The name by which the browser starts the program that leads from its extension to the app. */
export const NATIVE_HOST = 'app.brightfen.browser_bridge';

export const BRIDGE_PROTOCOL = 1;

/** Asks the extension, from a page of the cloud service, whether it is there. */
export const EXTENSION_STATUS = 'trellane-registration-status';

/** How long the app waits for an answer, in milliseconds; then it drops the connection. */
export const answerLimit = (operation: string) =>
  // The provider's own page takes its time for this one.
  operation === 'cpanel-install' ? 125_000 : 20_000;
