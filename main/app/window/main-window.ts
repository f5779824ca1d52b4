import { BrowserWindow, shell } from 'electron';
import type { WindowChrome } from './chrome.ts';
import type { Menus } from './menus.ts';
import { inCloud, opensOutside } from './outside-address.ts';
import { OWN_PAGE } from './own-page.ts';

export interface MainWindowOptions {
  chrome: WindowChrome;
  menus: Menus;
  developerProfile: boolean;
  apiOrigin: string;
  bridgeScript: string;
  developmentPage?: string;
  /** Called at once, before the page loads, so that its first requests are already admitted. */
  onCreated(window: BrowserWindow): void;
  onBlur(window: BrowserWindow): void;
  onClose(window: BrowserWindow, event: { preventDefault(): void }): void;
  onClosed(window: BrowserWindow): void;
}

const TITLE = 'Trellane by Brightfen';

/** Builds the one main window; completes when its page has loaded. */
export async function createMainWindow(options: MainWindowOptions): Promise<void> {
  const { chrome, developerProfile, developmentPage: page = OWN_PAGE } = options;
  const window = new BrowserWindow({
    show: false,
    width: 1240,
    height: 840,
    minWidth: 760,
    minHeight: 560,
    backgroundColor: '#1e1e1e',
    title: developerProfile ? `${TITLE} — Clean developer profile` : TITLE,
    autoHideMenuBar: true,
    ...chrome.options(developerProfile),
    webPreferences: {
      preload: options.bridgeScript,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      webSecurity: true,
    },
  });
  if (developerProfile) window.on('page-title-updated', (event) => event.preventDefault());
  options.onCreated(window);

  const { webContents } = window;
  const load = () => window.loadURL(page);

  window.on('blur', () => options.onBlur(window));
  window.on('close', (event) => options.onClose(window, event));
  window.on('closed', () => options.onClosed(window));
  window.once('ready-to-show', () => window.show());
  webContents.setWindowOpenHandler(({ url }) => {
    if (opensOutside(url)) void shell.openExternal(inCloud(options.apiOrigin, url));
    return { action: 'deny' };
  });
  // The page may load itself again, and goes nowhere else.
  webContents.on('will-navigate', (event) => {
    if (event.url.split('#')[0] !== page) event.preventDefault();
  });
  // The page copies texts for the person, and needs nothing else. Some permissions are only looked up.
  const isGranted = (permission: string) => permission === 'clipboard-sanitized-write';
  webContents.session.setPermissionRequestHandler((_contents, permission, answer) =>
    answer(isGranted(permission)),
  );
  webContents.session.setPermissionCheckHandler((_contents, permission) => isGranted(permission));
  webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason !== 'clean-exit' && !window.isDestroyed()) void load().catch(() => {});
  });
  options.menus.addAtPointer(webContents);

  await load();
}
