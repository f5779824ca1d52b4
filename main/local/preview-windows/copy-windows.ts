import { BrowserWindow } from 'electron';
import { createContainedWindow } from './contained-window.ts';

const windows = new Map<string, BrowserWindow>();

/** Shows a saved copy that this computer serves, in one window however often it is asked for. */
export async function openCopyPreviewWindow(url: string): Promise<BrowserWindow> {
  if (!/^http:\/\/127\.0\.0\.1:\d+$/.test(url)) throw new Error('Invalid local preview.');
  const open = windows.get(url);
  if (open && !open.isDestroyed()) {
    open.show();
    open.focus();
    return open;
  }
  const window = createContainedWindow({
    create: (settings) => new BrowserWindow(settings),
    partition: 'trellane-copy-preview',
    isOwn: ({ origin }) => origin === url,
  });
  windows.set(url, window);
  window.once('closed', () => {
    if (windows.get(url) === window) windows.delete(url);
  });
  try {
    await window.loadURL(url);
  } catch (error) {
    closeCopyPreviewWindow(url);
    throw error;
  }
  window.show();
  return window;
}

/** Does nothing where there is no such window. */
export function closeCopyPreviewWindow(url: string) {
  const window = windows.get(url);
  windows.delete(url);
  if (window && !window.isDestroyed()) window.close();
}
