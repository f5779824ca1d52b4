import { randomUUID } from 'node:crypto';
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron';

interface ContainedWindowOptions {
  create(settings: BrowserWindowConstructorOptions): BrowserWindow;
  /** Names the window's storage, which is its own and is never kept. */
  partition: string;
  /** Whether the website itself lies at this address. */
  isOwn(address: URL): boolean;
}

/** What a page carries in itself, and reaches nobody with. */
const INLINE = ['data:', 'blob:', 'about:'];

/** Makes a window, not shown yet, whose page reaches the one local website and nothing of the app or the person. */
export function createContainedWindow({ create, partition, isOwn }: ContainedWindowOptions) {
  const window = create({
    title: 'Local website preview',
    show: false,
    webPreferences: {
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      partition: `${partition}-${randomUUID()}`,
    },
  });
  const { webContents } = window;
  const { session } = webContents;
  const isAllowed = (address: string) => {
    if (!URL.canParse(address)) return false;
    const url = new URL(address);
    return INLINE.includes(url.protocol) || isOwn(url);
  };
  const refuse = (event: { preventDefault(): void }) => event.preventDefault();
  const keepInside = (event: { preventDefault(): void }, address: string) => {
    if (!isAllowed(address)) refuse(event);
  };

  session.webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: !isAllowed(url) }));
  session.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  session.setPermissionCheckHandler(() => false);
  session.on('will-download', refuse);
  // Its calls to other browsers would go past the filter and the proxy.
  webContents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  webContents.on('will-navigate', keepInside);
  webContents.on('will-redirect', keepInside);
  webContents.on('will-attach-webview', refuse);
  // Prevented, the page's wish to be asked before it is left doesn't count.
  webContents.on('will-prevent-unload', refuse);
  return window;
}
