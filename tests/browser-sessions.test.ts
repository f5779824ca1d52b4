import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import {
  type BrowserBridge,
  type BrowserBridgeSession,
  carriedExtension,
  createBrowserBridge,
} from '../main/browser-bridge/index.ts';
import { placeBrowser } from './support/browser.ts';

const browser = placeBrowser();
const scope = { runId: 'run', orgId: 'org', hostingId: 'hosting' };

let cloud: TestCloud;
let bridge: BrowserBridge;
let session: BrowserBridgeSession;
beforeAll(async () => {
  cloud = await startTestCloud({
    webFolder: join(import.meta.dirname, '../dist/renderer'),
    extensionFolder: join(import.meta.dirname, '../dist/browser-extension'),
  });
  bridge = bridgeWith(carriedExtension(cloud.origin));
  process.env.TRELLANE_BROWSER_FOLDER = browser.folder;
  await bridge.start();
  await browser.start(cloud.origin);
  await browser.popup.getByRole('button', { name: 'Enable browser connection' }).click();
  session = await begin();
});
afterAll(async () => {
  bridge?.close();
  await browser.remove();
  await cloud?.close();
});

const bridgeWith = (extension: ReturnType<typeof carriedExtension>) =>
  createBrowserBridge({
    packaged: false,
    executable: process.execPath,
    hostScript: join(import.meta.dirname, '../resources/browser-bridge/host.mjs'),
    extension,
    home: browser.home,
    browserFolder: browser.folder,
    opener: join(import.meta.dirname, '../stand-ins/browser/open.mjs'),
  });

const begin = () =>
  bridge.open(
    scope,
    new AbortController().signal,
    () => {},
    'trellane',
    () => {},
  );

interface Observation {
  snapshot: string;
  origin: string;
  text: string;
  controls: { reference: string; kind: string; label: string }[];
}
const observe = () => session.request('page-observe') as Promise<Observation>;
const click = (snapshot: string, reference: string) =>
  session.request('page-click', { snapshot, reference });

/** The control of the page that shows whether the extension is there, and leads nowhere else. */
const checkIn = ({ controls }: Observation) =>
  controls.find(({ label }) => label === 'Already installed? Check extension')?.reference ?? '';

/** The tab that the run has opened last. */
function tab(): Page {
  const page = browser.context.pages().findLast((page) => page.url().startsWith('http'));
  if (!page) throw new Error('The run has no tab.');
  return page;
}

test('the extension reads a page that it knows, and presses what it was told of', async () => {
  // The tab opens with it, and its page shows a moment later.
  await observe();
  await tab().getByText('turn on Developer mode').waitFor();
  const observation = await observe();
  const { snapshot, controls } = observation;
  expect([observation.origin, observation.text]).toEqual([
    cloud.origin,
    expect.stringContaining('turn on Developer mode'),
  ]);
  await click(snapshot, checkIn(observation));
  await tab().getByText('Extension detected.').waitFor();
  await expect(click(snapshot, String(controls.length + 1))).rejects.toMatchObject({
    failure: 'refused',
  });
});

test('nothing of what a person writes leaves their browser', async () => {
  await tab().evaluate(() => {
    document.body.insertAdjacentHTML(
      'beforeend',
      `<label>Your password <input type="password" value="secret-1"></label>
       <input aria-label="Your name" value="secret-2"><label>Notes<textarea>secret-3</textarea></label>
       <p contenteditable>secret-4</p><select><option>secret-5</option></select>
       <p hidden>secret-6</p><button hidden>secret-7</button>`,
    );
  });
  const seen = JSON.stringify(await observe());
  expect(seen).toContain('Your password');
  expect(seen).toContain('Your name');
  expect(seen).not.toContain('secret');
});

test('a page that the extension does not know is neither read nor pressed', async () => {
  const observation = await observe();
  const check = () => click(observation.snapshot, checkIn(observation));
  const pressed: string[] = [];
  await tab().exposeFunction('pressed', (place: string) => pressed.push(place));
  await tab().evaluate(() => {
    document.addEventListener('click', () => Object(window).pressed(location.pathname));
    history.pushState(null, '', '/account');
  });
  await Promise.all(
    [observe(), check()].map((request) =>
      expect(request).rejects.toMatchObject({ failure: 'refused', retryable: true }),
    ),
  );

  await tab().evaluate(() => history.pushState(null, '', '/browser-extension'));
  await check();
  await expect.poll(() => pressed).toEqual(['/browser-extension']);
  await tab().goto(`${cloud.origin.replace('localhost', 'other.localhost')}/browser-extension`);
  await expect(observe()).rejects.toMatchObject({ failure: 'refused' });
});

test('a tab that the person closes in the middle comes back for the next request', async () => {
  await tab().goto(`${cloud.origin}/browser-extension`);
  await tab().evaluate(() => {
    setTimeout(() => {
      const until = Date.now() + 2000;
      while (Date.now() < until);
    });
  });
  const request = expect(observe()).rejects.toMatchObject({
    message: expect.stringContaining('Return to Trellane and retry.'),
    retryable: true,
  });
  await tab().close();
  await request;
  expect((await observe()).origin).toBe(cloud.origin);
});

test('a program on the socket gets nowhere beside the extension', async () => {
  const program = connect(browser.socketPath);
  const closed = new Promise((resolve) => program.once('close', resolve));
  program.write(Buffer.from('\x02\0\0\0{}'));
  await closed;
  expect((await observe()).origin).toBe(cloud.origin);
});

test.each([
  ['the program between the two', browser.hostProcess],
  ['the browser', browser.browserProcess],
])('after a sudden end of %s a run begins again', async (_, running) => {
  const pid = running();
  process.kill(pid, 'SIGSTOP');
  const request = expect(observe()).rejects.toThrow(
    'Browser connection closed. Start again in Trellane.',
  );
  process.kill(pid, 'SIGKILL');
  await request;
  if (running === browser.browserProcess) await browser.start(cloud.origin);
  session = await begin();
  expect((await observe()).origin).toBe(cloud.origin);
});

test('a run that waits for the extension helps the person to add it', async () => {
  await session.close();
  await browser.popup.getByRole('button', { name: 'Turn off browser connection' }).click();
  await expect.poll(async () => (await bridge.start()).ready).toBe(false);
  const waiting: boolean[] = [];
  const opened = bridge.open(
    scope,
    new AbortController().signal,
    () => {},
    'trellane',
    (is) => waiting.push(is),
  );
  await expect.poll(() => waiting).toEqual([true]);
  await bridge.showSetup(scope.runId);
  await bridge.showConnection(scope.runId);
  await expect
    .poll(() => browser.context.pages().map((page) => page.url()))
    .toEqual(expect.arrayContaining(['chrome://extensions/', browser.popup.url()]));
  const extensions = join(browser.socketPath, '../extensions');
  appendFileSync(join(extensions, readdirSync(extensions)[0] ?? '', 'page.js'), ' ');
  await expect(bridge.showSetup(scope.runId)).rejects.toThrow('The extension files changed.');

  await browser.popup.getByRole('button', { name: 'Enable browser connection' }).click();
  await (await opened).close();
  expect(waiting).toEqual([true, false, false]);
  await bridge.showSetup(scope.runId);
});

test('the browser takes up a newer release that an updated app has put in its place', async () => {
  bridge.close();
  const { release, ...extension } = carriedExtension(cloud.origin);
  const manifest = join(browser.extension, 'manifest.json');
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replace(release.version, '9.0.0'));
  bridge = bridgeWith({ ...extension, release: { ...release, version: '9.0.0' } });
  session = await begin();
  expect(session.extensionVersion).toBe('9.0.0');
});
