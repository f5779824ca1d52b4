export { createAppWindow } from './app-window.ts';
export { setApplicationMenu } from './menus.ts';
export { createTabStripWindowDrag } from './tab-strip-drag.ts';
