/*
 * Starts a real app as a child process in a temporary folder and drives its page over the
 * browser's debugging port. The app's main script and bridge script are the texts `MAIN` and
 * `BRIDGE`; what happens in the main process is appended to a log file, which the tests poll
 * through `noted` and `until`. The tests share `app`, `browser` and `page` and have to run in
 * order: one crashes the page and connects anew, a later one ends the app, and the last starts
 * others. Processes are looked up in `/proc`, so a system that has it is needed.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { freePort } from '../free-port.ts';
import { createCopies } from './copies.ts';

/**
 * Linked into the temporary folder as its `node_modules`, which is where the import of `electron`
 * in `main.mjs` is looked up.
 */
const packages = new URL('../../dist/node_modules', import.meta.url);
const folder = mkdtempSync(join(tmpdir(), 'shell-'));
const profile = join(folder, 'profile');
const log = join(folder, 'log.txt');

/**
 * The main script, with the paths of this run written in as string literals. Its notes are the
 * words that the tests wait for, so both have to change together. `holds` prevents the first two
 * closes and lets the third through. A later start hands over its last argument: an address with
 * `http:` opens a second window, anything else is only noted.
 */
const MAIN = `
import { appendFileSync, readFileSync } from 'node:fs';
import { app, BrowserWindow, dialog, ipcMain, Menu, protocol } from 'electron';
const note = (...words) => appendFileSync(${JSON.stringify(log)}, words.join(' ') + '\\n');
app.setPath('userData', app.commandLine.getSwitchValue('user-data-dir'));
protocol.registerSchemesAsPrivileged([{ scheme: 'test', privileges: { standard: true } }]);
if (!app.requestSingleInstanceLock()) app.quit();
else app.whenReady().then(async () => {
  protocol.handle('test', ({ url }) => new Response(
    readFileSync(${JSON.stringify(folder)} + new URL(url).pathname), { headers: { 'Content-Type': 'text/html' } }));
  const window = new BrowserWindow({ title: 'Test', backgroundColor: '#123', webPreferences: { preload: ${JSON.stringify(join(folder, 'bridge.cjs'))} } });
  let holds = 2;
  window.on('close', (event) => { note('close'); if (holds-- > 0) event.preventDefault(); });
  window.webContents.on('will-navigate', (event, url) => { note('navigate', url); event.preventDefault(); });
  window.webContents.setWindowOpenHandler(({ url }) => { note('open', url); return { action: 'deny' }; });
  window.webContents.on('render-process-gone', () => { note('gone'); window.loadURL('test://app/page.html'); });
  ipcMain.handle('echo', (event, ...values) => {
    if (values[0] === 'fail') throw new TypeError('No.');
    const { senderFrame, sender } = event;
    return { values, main: senderFrame === sender.mainFrame, url: senderFrame.url };
  });
  ipcMain.on('say', (event, value) => window.webContents.send('said', value));
  ipcMain.on('sender', ({ sender, senderFrame }, from) => note(from, senderFrame === sender.mainFrame, senderFrame.url));
  ipcMain.handle('question', async () => (await dialog.showMessageBox(window, { message: 'Stop?', buttons: ['Keep open', 'Stop'], cancelId: 0 })).response);
  window.webContents.on('context-menu', () => Menu.buildFromTemplate([{ role: 'cut' }, { role: 'paste' }]).popup());
  window.on('page-title-updated', (event) => event.preventDefault());
  app.on('second-instance', async (event, values) => {
    const value = values.at(-1);
    note('second', value);
    if (!value.startsWith('http:')) return;
    const beside = new BrowserWindow({ webPreferences: { partition: 'beside' } });
    beside.webContents.session.webRequest.onBeforeRequest(({ url }, answer) => answer({ cancel: !url.startsWith(value) }));
    beside.webContents.on('did-navigate', (event, url, status) => note('navigated', status));
    beside.on('closed', () => note('beside closed'));
    await beside.loadURL(value);
    note('beside loaded');
    ipcMain.on('close-beside', () => beside.close());
  });
  app.on('before-quit', () => note('before-quit'));
  app.on('will-quit', () => note('will-quit'));
  app.on('quit', () => process.nextTick(note, 'quit'));
  await window.loadURL('test://app/page.html');
  note('loaded');
});`;
/**
 * Reports its frame before it exposes anything, so that a test can check the sender of a message
 * sent this early. `onSaid` hands back a function that removes the same listener again.
 */
const BRIDGE = `
const { contextBridge, ipcRenderer } = require('electron');
ipcRenderer.send('sender', 'first');
contextBridge.exposeInMainWorld('bridge', {
  echo: (...values) => ipcRenderer.invoke('echo', ...values),
  say: (value) => ipcRenderer.send('say', value),
  closeBeside: () => ipcRenderer.send('close-beside'),
  question: () => ipcRenderer.invoke('question'),
  onSaid(callback) {
    const listener = (event, value) => callback(value);
    ipcRenderer.on('said', listener);
    return () => ipcRenderer.removeListener('said', listener);
  },
});`;

let port: number;
let app: ChildProcess;
let browser: Browser;
let page: Page;

/**
 * The flag `a+` creates the log if the app has noted nothing yet, so early polling sees an empty
 * list instead of an error.
 */
const noted = () => readFileSync(log, { encoding: 'utf8', flag: 'a+' }).split('\n').filter(Boolean);
/**
 * Tries up to 400 times with 50 ms between, so about 20 seconds at least, then fails with the
 * notes so far to show how far the app came.
 */
async function until(condition: () => boolean | Promise<boolean>) {
  for (let count = 0; count < 400; count++) {
    if (await condition()) return;
    await pause(50);
  }
  throw new Error(`It did not happen. Noted: ${noted().join(', ')}`);
}
/**
 * Each start uses the same profile, which is how a second one finds the first still running.
 */
const launch = (...switches: string[]) =>
  spawn(process.execPath, [join(folder, 'main.mjs'), `--user-data-dir=${profile}`, ...switches], {
    stdio: 'inherit',
  });
/**
 * Finds the browser's processes by the profile path in their command line. The main process has
 * that path in its own arguments and is left out by its id.
 */
const browserProcesses = () =>
  readdirSync('/proc').filter((id) => {
    try {
      return (
        readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(profile) && Number(id) !== app.pid
      );
    } catch {
      // Entries that are no process, and processes that ended since the listing, have no command
      // line to read.
      return false;
    }
  });

beforeAll(async () => {
  mkdirSync(profile);
  symlinkSync(packages, join(folder, 'node_modules'));
  writeFileSync(join(folder, 'package.json'), '{"version":"1.2.3"}');
  writeFileSync(join(folder, 'main.mjs'), MAIN);
  writeFileSync(join(folder, 'bridge.cjs'), BRIDGE);
  writeFileSync(join(folder, 'frame.html'), 'A frame');
  writeFileSync(
    join(folder, 'page.html'),
    '<title>Page</title><input value="words"><a href="https://example.org/beside">Link</a><iframe src="frame.html"></iframe>',
  );
  port = await freePort();
  app = launch('--headless', `--remote-debugging-port=${port}`);
  // Noted only after `loadURL` has settled, so there is a page to connect to from here on.
  await until(() => noted().includes('loaded'));
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  page = browser.contexts()[0]?.pages()[0] as Page;
});
// SIGKILL cannot be held up by the `close` listener. The folder goes last, once no browser process
// is left that could still write to the profile in it.
afterAll(async () => {
  app.kill('SIGKILL');
  await browser.close().catch(() => {});
  await until(() => browserProcesses().length === 0);
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
});

/**
 * Takes an expression, not statements, and waits for its promise. Callers put `void` before an
 * assignment or a call whose result is not wanted back.
 */
const run = <Result>(code: string): Promise<Result> => page.evaluate(`(async () => ${code})()`);

test('requests carry plain values both ways, and their failures a text', async () => {
  const address = 'test://app/page.html';
  // JSON alone would turn `undefined` in a list into null, and the object that looks like a mark
  // for a function has to arrive as plain data.
  expect(await run('bridge.echo(1, null, undefined, { "shell:value": ["function", 0] })')).toEqual({
    values: [1, null, undefined, { 'shell:value': ['function', 0] }],
    main: true,
    url: address,
  });
  expect(await run('bridge.echo("fail").catch((error) => error.message)')).toBe(
    "Error invoking remote method 'echo': TypeError: No.",
  );
  // A function may cross from the page to the bridge, so this refusal reaches the page as a
  // rejected promise that its own `catch` receives.
  expect(await run('bridge.echo(() => 1).catch((error) => error.message)')).toContain('cloned');
  await expect(run('bridge.echo(new Date())')).rejects.toThrow('plain values only');
  // The listener removes itself on "one" and then has "two" sent. As the push of "two" would
  // arrive before the answer to `echo`, a list that still holds only "one" by then proves the
  // removal.
  const heard = `new Promise((resolve) => {
    const heard = [];
    const stop = bridge.onSaid((value) => {
      heard.push(value);
      stop();
      bridge.say('two');
      // Its answer comes after what was said before it.
      bridge.echo().then(() => resolve(heard));
    });
    bridge.say('one');
  })`;
  expect(await run(heard)).toEqual(['one']);
});

test('a value that is nested deeper than calls can be does not end the program that receives it', () => {
  // A walk that calls itself for each of the 50,000 levels would overflow the stack. The mark at
  // the innermost level gives the reader a reason to go all the way down.
  const text = `${'['.repeat(50_000)}{"tag":["undefined"]}${']'.repeat(50_000)}`;
  expect(createCopies('tag').fromText(text)).toHaveLength(1);
});

test('the page reaches nothing of the messaging, and a frame in it has no bridge', async () => {
  const reachable = `Object.getOwnPropertyNames(window).filter((name) => /shell|ipc|^require$/i.test(name))`;
  expect(await run(reachable)).toEqual([]);
  // `MAIN` asks for no bridge in frames, so the embedded page has to stay without one.
  expect(await run('typeof window.frames[0].bridge')).toBe('undefined');
  // Both assignments fail silently, because the property is not writable and the object behind it
  // is frozen.
  expect(await run('(window.bridge = 1, bridge.echo = 1, typeof bridge.echo)')).toBe('function');
});

test('a message names its frame by the word of the browser, from the first line of the bridge script', async () => {
  // The word `true` says that the sending frame was the window's main frame.
  expect(noted()).toContain(`first true ${'test://app/page.html'}`);

  const session = await page.context().newCDPSession(page);
  const worlds: number[] = [];
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === 'trellane-bridge') worlds.push(context.id);
  });
  // Enabling also reports the contexts that exist already, so the listener above has to be in
  // place first.
  await session.send('Runtime.enable');
  const message = JSON.stringify({ kind: 'send', channel: 'sender', values: ['embedded'] });
  // The text runs in each bridge world, but only the one inside the frame sends. The message
  // itself names no frame, so the address in the note must come from elsewhere than its content.
  for (const contextId of worlds)
    await session.send('Runtime.evaluate', {
      expression: `if (window.top !== window) shellToMain(${JSON.stringify(message)})`,
      contextId,
    });
  const frame = 'test://app/frame.html';
  await until(() => noted().includes(`embedded false ${frame}`));
});

test('a question in the window is answered by the person, not by the page', async () => {
  const answer = run('bridge.question()');
  const stop = page.getByRole('button', { name: 'Stop' });
  // A click made by script must not count. If it did, the question would be gone and the real
  // click on the next line would find no button.
  await stop.evaluate((button) => (button as HTMLElement).click());
  await stop.click();
  // The answer is the index in `buttons`: "Stop" is 1, and Escape below gives the `cancelId` of 0.
  expect(await answer).toBe(1);
  const dismissed = run('bridge.question()');
  await stop.waitFor();
  await page.keyboard.press('Escape');
  expect(await dismissed).toBe(0);
});

test('the menu at the pointer cuts and pastes what is selected in the page', async () => {
  const field = page.locator('input');
  await field.selectText();
  // The order matters: cutting empties the field and fills the clipboard, from which pasting
  // brings "words" back.
  for (const [label, left] of [
    ['Cut', ''],
    ['Paste', 'words'],
  ] as const) {
    await field.click({ button: 'right' });
    await page.getByRole('button', { name: label }).click();
    await until(async () => (await field.inputValue()) === left);
  }
});

test('the page cannot take a title that the app keeps', async () => {
  await run('void (document.title = "Other")');
  // "Test" is the title from the window's options; the document itself began with "Page".
  await until(async () => (await page.title()) === 'Test');
});

test('pop-ups and documents, the page’s own too, are refused with their address to the app', async () => {
  await run('void location.reload()');
  await until(() => noted().includes('navigate test://app/page.html'));
  await run('void window.open("https://example.org/popup")');
  await run('void (location.href = "https://example.org/elsewhere")');
  await page.getByRole('link').click({ modifiers: ['Control'] });
  for (const refusal of ['open popup', 'navigate elsewhere', 'open beside'])
    await until(() => noted().includes(refusal.replace(' ', ' https://example.org/')));
  expect(page.url()).toContain('page.html');
  expect(browser.contexts()[0]?.pages()).toHaveLength(1);
});

test('a second start hands its arguments over and ends', async () => {
  const second = launch('some:/link');
  // The log is read without polling afterwards, so the hand-over has to be complete by the time
  // the second process exits.
  await new Promise((resolve) => second.once('exit', resolve));
  expect(noted()).toContain('second some:/link');
});

test('a window with storage of its own stands beside the first, and reaches what the app allows', async () => {
  // Two servers on ports of their own: the page comes from `own` and asks for an image from
  // `strange`. The app cancels every request that does not start with the address of `own`, so
  // `strange` must hear nothing.
  const strange = createServer((_, answer) => answer.end('strange')).listen(0, '127.0.0.1');
  const own = createServer(({ url }, answer) => {
    answer.setHeader('content-type', 'text/html');
    const { port: other } = strange.address() as AddressInfo;
    answer.end(
      url === '/own' ? 'own' : `<title>Beside</title><img src="http://127.0.0.1:${other}/">`,
    );
  }).listen(0, '127.0.0.1');
  await Promise.all([strange, own].map((server) => once(server, 'listening')));
  const address = `http://127.0.0.1:${(own.address() as AddressInfo).port}/`;
  const heard = vi.fn();
  strange.on('request', heard);
  // The argument starts with `http:`, so the running app opens the second window for it.
  launch(address);
  await until(() => noted().includes('beside loaded'));
  expect(noted()).toContain('navigated 200');
  expect(await run('bridge.echo(1)')).toMatchObject({ values: [1] });

  // The browser writes its debugging port into the first line of this file. The second window has
  // a browser profile of its own under `partitions`, hence a port of its own too.
  const [place = ''] = readFileSync(
    join(profile, 'partitions/beside/DevToolsActivePort'),
    'utf8',
  ).split('\n');
  const besides = await chromium.connectOverCDP(`http://127.0.0.1:${place}`);
  const [beside] = besides.contexts()[0]?.pages() ?? [];
  expect(await beside?.evaluate('fetch("/own").then((answer) => answer.text())')).toBe('own');
  // This window was given no preload script.
  expect(await beside?.evaluate('typeof bridge')).toBe('undefined');
  expect(heard).not.toHaveBeenCalled();
  await besides.close();
  await run('bridge.closeBeside()');
  await until(() => noted().includes('beside closed'));
  // The storage of the second window has to vanish from the disk after it closes.
  await until(() => !existsSync(join(profile, 'partitions/beside')));
  for (const server of [strange, own]) server.close();
});

test('when the page’s process dies, the window loads again', async () => {
  const session = await page.context().newCDPSession(page);
  // The crash may leave this call without a proper answer, so it is neither awaited nor allowed to
  // fail the test.
  void session.send('Page.crash').catch(() => {});
  await until(() => noted().includes('gone'));
  // The bridge script notes `first` at each run, so a second such line means that it ran again in
  // the new document.
  await until(() => noted().filter((line) => line.startsWith('first')).length === 2);
  // Closing a browser that was connected to only ends the connection. The new one gives a handle
  // to the reloaded page in place of the crashed one.
  await browser.close();
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  page = browser.contexts()[0]?.pages()[0] as Page;
  expect(await run('bridge.echo(1)')).toMatchObject({ values: [1], main: true });
});

// Uses up the two holds in `MAIN`: the close of the page is the first, the first SIGTERM the
// second. The second SIGTERM then meets no hold and ends the app.
test('a held close keeps the app, the next one ends everything', async () => {
  const closes = () => noted().filter((line) => line === 'close').length;
  const session = await page.context().newCDPSession(page);
  // Without a listener the test's own connection would answer the browser's question first.
  page.on('dialog', () => {});
  void session.send('Page.close').catch(() => {});
  await until(() => closes() === 1);
  app.kill('SIGTERM');
  await until(() => closes() === 2);
  // Leaves the app time to exit, so that the check for a null exit code can fail if the hold did
  // not work.
  await pause(200);
  expect(app.exitCode).toBeNull();
  expect(await run('bridge.echo(1)')).toMatchObject({ values: [1] });
  app.kill('SIGTERM');
  await new Promise((resolve) => app.once('exit', resolve));
  // The end of the log shows the order of the last events, with nothing noted after `quit`.
  expect(noted().slice(-2)).toEqual(['will-quit', 'quit']);
  await until(() => browserProcesses().length === 0);
});

test('after a kill of the main process no browser is left, and the next start works', async () => {
  app = launch('--headless');
  // The log lives on across starts, so the count goes on from the first start in `beforeAll`: 2
  // here, 3 for the last one. `beside loaded` is a different line and does not count.
  await until(() => noted().filter((line) => line === 'loaded').length === 2);
  expect(browserProcesses().length).toBeGreaterThan(0);
  // The main process gets no chance to clean up after this signal, so the browser has to end
  // without its help.
  app.kill('SIGKILL');
  await until(() => browserProcesses().length === 0);
  // Left running for `afterAll`, which kills whatever `app` holds by then.
  app = launch('--headless');
  await until(() => noted().filter((line) => line === 'loaded').length === 3);
});
