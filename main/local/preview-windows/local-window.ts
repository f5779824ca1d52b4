import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron';
import { isLocalRouterUrl } from '../app/index.ts';
import { createContainedWindow } from './contained-window.ts';

/** A verified WordPress on this computer, behind the Local app's router or as MAMP serves it. */
interface ShownRuntime {
  provider: string;
  url: string;
  /** Answers its address once more, or fails when anything of it has changed. */
  recheck(): Promise<unknown>;
}

const PROXIES = {
  // Also for names that mean this computer: the router knows each website by its name.
  local: { proxyRules: 'http=127.0.0.1:80', proxyBypassRules: '<-loopback>' },
  mamp: { mode: 'direct' },
} as const;

/** By the addresses of their websites. */
const windows = new Map<string, BrowserWindow>();

/**
 * Shows the website in a window of its own, which is the person's as soon as it has a good page to show. One that is open
 * already shows its page anew.
 */
export async function openLocalRuntimePreviewWindow(
  runtime: ShownRuntime,
  create: (settings: BrowserWindowConstructorOptions) => BrowserWindow,
  signal: AbortSignal,
  limit = 30_000,
): Promise<BrowserWindow> {
  signal.throwIfAborted();
  const address = await runtime.recheck();
  signal.throwIfAborted();
  const { site, provider } = verifiedSite(runtime, address);
  const window = createContainedWindow({
    create,
    partition: 'trellane-local-preview',
    isOwn: (url) =>
      url.origin === site.origin && (provider === 'local' || isBelow(site.pathname, url.pathname)),
  });
  let page: { url: string; status: number } | undefined;
  window.webContents.on('did-navigate', (_event, url, status) => {
    page = { url, status };
  });
  const interruption = interruptionOf(window, signal, limit);
  try {
    const load = async () => {
      await window.webContents.session.setProxy(PROXIES[provider]);
      signal.throwIfAborted();
      await window.loadURL(site.href).catch(() => {
        throw new Error(
          'The Local website could not be opened. Check its workflow setup and retry; existing changes were preserved.',
        );
      });
    };
    await Promise.race([interruption.happened, load()]);
    signal.throwIfAborted();
    if (page?.status !== 200 || new URL(page.url).origin !== site.origin)
      throw new Error(
        'The Local preview did not return a successful page. Existing changes were preserved.',
      );
    const open = windows.get(site.href);
    if (open && !open.isDestroyed()) {
      window.destroy();
      // Not reloaded: that could send a form again.
      open.loadURL(open.webContents.mainFrame.url).catch(() => {});
      open.show();
      return open;
    }
    windows.set(site.href, window);
    window.once('closed', () => windows.delete(site.href));
    window.show();
    return window;
  } catch (error) {
    if (!window.isDestroyed()) window.destroy();
    throw error;
  } finally {
    interruption.end();
  }
}

/** They show what their person is working on, and another one may come to this computer. */
export function closeLocalRuntimePreviewWindows() {
  for (const window of windows.values()) if (!window.isDestroyed()) window.destroy();
  windows.clear();
}

function verifiedSite({ provider, url }: ShownRuntime, address: unknown) {
  if (address === url && URL.canParse(url)) {
    const site = new URL(url);
    const isPlain =
      site.protocol === 'http:' && !site.username && !site.password && !/[?#]/.test(url);
    if (provider === 'local' && isLocalRouterUrl(site)) return { site, provider } as const;
    if (provider === 'mamp' && isPlain && ['localhost', '127.0.0.1'].includes(site.hostname))
      return { site, provider } as const;
  }
  throw new Error('Invalid verified Local preview.');
}

/** Whether a path belongs to a website that shares its host with others. */
const isBelow = (folder: string, path: string) =>
  (path === folder || path.startsWith(`${folder.replace(/\/$/, '')}/`)) &&
  // The server might read them as a way out of the folder.
  !/%(?:2f|5c|25)/i.test(path);

function interruptionOf(window: BrowserWindow, signal: AbortSignal, limit: number) {
  const interrupted = new AbortController();
  const happened = new Promise<never>((_resolve, reject) => {
    const fail = (sentence: string) => () => reject(new Error(sentence));
    const options = { once: true, signal: interrupted.signal } as const;
    signal.addEventListener('abort', fail('Local preview opening was stopped.'), options);
    const closed = fail('Local preview closed before loading.');
    window.once('closed', closed);
    const late = fail('Local preview did not finish loading. Existing changes were preserved.');
    const timer = setTimeout(late, limit);
    interrupted.signal.addEventListener('abort', () => {
      clearTimeout(timer);
      window.off('closed', closed);
    });
  });
  return { happened, end: () => interrupted.abort() };
}
