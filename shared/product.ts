/** What a team that runs Trellane for itself changes before it releases its own build. */
export const PRODUCTION_ORIGIN = 'https://cloud.trellane.example';
export const PRODUCT_PAGE = 'https://trellane.example';
/** How to install Local, which runs WordPress on a person’s own computer. */
export const LOCAL_GUIDE = 'https://trellane.example/help/install-local';
export const SUPPORT_ADDRESS = 'support@trellane.example';

/** The scheme of the links that lead from the browser back into the app. */
export const SCHEME = 'app.brightfen.trellane';
