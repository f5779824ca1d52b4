export { app } from './app.ts';
export { BrowserWindowStandIn as BrowserWindow } from './browser-window.ts';
export { ipcMain } from './ipc-main.ts';
export { safeStorage } from './safe-storage.ts';
export { screen } from './screen.ts';
export { clipboard, dialog, Menu, shell } from './system.ts';
