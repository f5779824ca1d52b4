/*
 * Exercises the opening, reuse and closing of preview windows without Electron. A fake window
 * built on event emitters records what is done to it and answers loads as each test asks, while
 * the real containment code registers its request filter on it. The module under test keeps its
 * open windows between tests, so a window left open for an address is found again by the next
 * opening of that address.
 */
import { EventEmitter } from 'node:events';
import type { BrowserWindow } from 'electron';
import { expect, test, vi } from 'vitest';
import { closeLocalRuntimePreviewWindows, openLocalRuntimePreviewWindow } from './local-window.ts';

/** A window of the desktop shell, as far as it is used, whose page is answered as the test says. */
function shellWindow(answer: { status?: number; url?: string; fails?: boolean; hangs?: boolean }) {
  const window = Object.assign(new EventEmitter(), {
    // Replaced by the real filter as soon as the containment code registers one.
    mayRequest: (_url: string): boolean => true,
    show: vi.fn(),
    destroy: vi.fn(),
    // Only a call of destroy counts; emitting 'closed' by hand leaves the window undestroyed.
    isDestroyed: () => window.destroy.mock.calls.length > 0,
    loaded: [] as string[],
    async loadURL(url: string) {
      window.loaded.push(url);
      if (answer.fails) throw new Error('ERR_PROXY_CONNECTION_FAILED');
      // Never settles, so only the time limit, the caller or a closed window can end the opening.
      if (answer.hangs) await new Promise(() => {});
      // Comes before the load resolves, because the opening reads the last navigation right after
      // it.
      window.webContents.emit('did-navigate', {}, answer.url ?? url, answer.status ?? 200);
    },
    webContents: Object.assign(new EventEmitter(), {
      mainFrame: { url: `${LOCAL}menu/` },
      setWindowOpenHandler() {},
      setWebRTCIPHandlingPolicy() {},
      session: Object.assign(new EventEmitter(), {
        setProxy: vi.fn(),
        setPermissionRequestHandler() {},
        setPermissionCheckHandler() {},
        webRequest: {
          onBeforeRequest(
            filter: (
              details: { url: string },
              answer: (decision: { cancel: boolean }) => void,
            ) => void,
          ) {
            window.mayRequest = (url) => {
              let may = false;
              filter({ url }, ({ cancel }) => {
                may = !cancel;
              });
              return may;
            };
          },
        },
      }),
    }),
  });
  return window;
}

/**
 * The recheck repeats the address unless a test gives another one, which stands for a website that
 * has changed.
 */
const runtime = (url: string, provider = 'local', address: unknown = url) => ({
  provider,
  url,
  recheck: async () => address,
});
const LOCAL = 'http://bakery.local/';
/**
 * The limit of 50 milliseconds lets a hanging page fail quickly.
 */
const open = (
  shown: ReturnType<typeof runtime>,
  window = shellWindow({}),
  signal = new AbortController().signal,
) => openLocalRuntimePreviewWindow(shown, () => window as unknown as BrowserWindow, signal, 50);

// The Local app's websites own a whole origin, so another port is already outside. MAMP's share a
// host and own a folder: /bakery-2/ begins with the same letters but not with /bakery/, and ..%2F
// stays encoded in the parsed path, so it has to be refused by its encoding.
test.each([
  [LOCAL, 'local', `${LOCAL}wp-admin/`, true],
  [LOCAL, 'local', 'data:image/png;base64,AA', true],
  [LOCAL, 'local', 'http://bakery.local:8080/', false],
  [LOCAL, 'local', 'https://fonts.example/a.woff2', false],
  ['http://localhost:8888/bakery/', 'mamp', 'http://localhost:8888/bakery/a.css', true],
  ['http://localhost:8888/bakery/', 'mamp', 'http://localhost:8888/bakery-2/', false],
  ['http://localhost:8888/bakery/', 'mamp', 'http://localhost:8888/bakery/..%2Fother/', false],
])('the page of %s (%s) may reach %s: %s', async (url, provider, address, may) => {
  const window = shellWindow({});
  await open(runtime(url, provider), window);
  expect(window.show).toHaveBeenCalled();
  // Takes the window out of the module's map. Otherwise the next case with the same address would
  // get this window back and never show its own.
  window.emit('closed');
  expect(window.mayRequest(address)).toBe(may);
});

test('a website has one window, which stays where the person is', async () => {
  const [first, second, third] = [shellWindow({}), shellWindow({}), shellWindow({})];
  await open(runtime(LOCAL), first);
  expect(await open(runtime(LOCAL), second)).toBe(first);
  // The second load is that of the page the window was on, not of the homepage.
  expect(first.loaded).toEqual([LOCAL, `${LOCAL}menu/`]);
  expect([second.show.mock.calls.length, second.isDestroyed()]).toEqual([0, true]);
  // A failed opening destroys its own new window and leaves the one in use alone.
  await expect(open(runtime(LOCAL), shellWindow({ status: 500 }))).rejects.toThrow('successful');
  expect(first.isDestroyed()).toBe(false);
  first.emit('closed');
  expect(await open(runtime(LOCAL), third)).toBe(third);
});

test('the next person at the computer finds no window of the one before', async () => {
  const [robins, junes] = [shellWindow({}), shellWindow({})];
  await open(runtime(LOCAL), robins);
  closeLocalRuntimePreviewWindows();
  expect(robins.isDestroyed()).toBe(true);
  expect(await open(runtime(LOCAL), junes)).toBe(junes);
});

test.each([
  [{ status: 404 }, 'did not return a successful page'],
  [{ url: 'http://other.local/' }, 'did not return a successful page'],
  [{ fails: true }, 'could not be opened'],
  [{ hangs: true }, 'did not finish loading'],
])('without a good page nothing is shown: %j', async (answer, sentence) => {
  const window = shellWindow(answer);
  await expect(open(runtime(LOCAL), window)).rejects.toThrow(sentence);
  // Destroyed exactly once, although the failure passes through both the catch and the finally
  // block.
  expect([window.show.mock.calls.length, window.destroy.mock.calls.length]).toEqual([0, 1]);
});

test('an opening can be stopped, by the caller and by closing the window', async () => {
  const ending = new AbortController();
  const stopped = open(runtime(LOCAL), shellWindow({ hangs: true }), ending.signal);
  // Well before the limit of 50 milliseconds, so the message can't be that of a late page.
  setTimeout(() => ending.abort(), 10);
  await expect(stopped).rejects.toThrow('Local preview opening was stopped.');
  const window = shellWindow({ hangs: true });
  const closed = open(runtime(LOCAL), window);
  setTimeout(() => window.emit('closed'), 10);
  await expect(closed).rejects.toThrow('Local preview closed before loading.');
});

// In turn: a recheck that answers another address, an IP address for the Local app, a foreign host
// for MAMP, a query, and https. All are refused before a window is made.
test.each([
  runtime(LOCAL, 'local', 'http://other.local/'),
  runtime('http://127.0.0.1/', 'local'),
  runtime('http://bakery.local/', 'mamp'),
  runtime('http://localhost/?page=1', 'mamp'),
  runtime('https://localhost/', 'mamp'),
])('an address that is none of a local website opens no window: %j', async (shown) => {
  await expect(open(shown)).rejects.toThrow('Invalid verified Local preview.');
});
