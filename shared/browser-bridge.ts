/** The name by which the browser starts the program that leads from its extension to the app. */
export const NATIVE_HOST = 'app.brightfen.browser_bridge';

export const BRIDGE_PROTOCOL = 1;

/** Asks the extension, from a page of the cloud service, whether it is there. */
export const EXTENSION_STATUS = 'trellane-registration-status';
