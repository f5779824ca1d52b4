export { app } from './app.ts';
export { BrowserWindowStandIn as BrowserWindow } from './browser-window.ts';
export { dialog } from './dialog.ts';
export { ipcMain } from './ipc-main.ts';
export { Menu } from './menu.ts';
export { safeStorage } from './safe-storage.ts';
export { screen } from './screen.ts';
export { clipboard, shell } from './system.ts';
