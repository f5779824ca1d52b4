export { createAppWindow } from './app-window.ts';
export { windowChrome } from './chrome.ts';
export { createMenus } from './menus.ts';
export { announceOwnPage, OWN_PAGE, serveOwnPage } from './own-page.ts';
export { createTabStripWindowDrag } from './tab-strip-drag.ts';
