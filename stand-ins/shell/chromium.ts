import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { UNSEEN_FEATURES } from '../browser-features.ts';
import { type Connection, connect } from './connection.ts';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];
const MAC_PROGRAMS = ['Chromium', 'Google Chrome'].map(
  (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
);

/** A browser that is ended earlier, on a busy computer, has not saved all yet. */
const CLOSE_TIME = 20_000;

const NOT_OURS = [
  // It would keep the start page in view until there is something to read. Real windows have no page before the app's.
  'PaintHolding',
  'PaintHoldingCrossOrigin',
  ...UNSEEN_FEATURES,
];

interface ChromiumOptions {
  /** Folder of the browser's own data. */
  profile: string;
  startPage: string;
  width: number;
  height: number;
  headless: boolean;
  /** No other program uses the profile, whatever a lock left in it says. */
  ownsProfile: boolean;
  /** Port by which others may join the browser, such as tests. */
  debuggingPort?: string;
  proxy?: WindowProxy;
  /** Which ways calls between browsers may take. */
  webRtcPolicy?: string;
}

/** In the words of the browser's own switches. */
export interface WindowProxy {
  proxyRules?: string;
  proxyBypassRules?: string;
}

export interface Chromium extends Connection {
  /** Completes when the process has ended, for whatever reason. */
  ended: Promise<void>;
  /** Ends the browser, once the page's data is saved. The page hears of it only where its window is closed as a person does. */
  close(tellsPage: boolean): void;
}

/** Starts a browser with one plain window. It ends by itself when this process is gone. */
export function startChromium(options: ChromiumOptions): Chromium {
  if (options.ownsProfile) removeForeignLock(options.profile);
  const child = spawn(program(), switches(options), {
    // In a group of its own: Ctrl+C in the terminal is for the main process, which then closes the window.
    detached: true,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [, , , input, output] = child.stdio;
  const connection = connect(input as Writable, output as Readable);
  return {
    ...connection,
    ended: end(child),
    close(tellsPage) {
      const gone = tellsPage ? closePages(connection) : Promise.resolve();
      void gone.then(() => connection.browser.send('Browser.close')).catch(() => {});
      const patience = setTimeout(() => child.kill('SIGKILL'), CLOSE_TIME);
      child.once('exit', () => clearTimeout(patience));
    },
  };
}

/** Each page may still do what it does when it goes. */
async function closePages({ browser }: Connection) {
  const pages = async () =>
    (await browser.send('Target.getTargets')).targetInfos.filter(({ type }) => type === 'page');
  for (const { targetId } of await pages()) await browser.send('Target.closeTarget', { targetId });
  while ((await pages()).length) await pause(5);
}

/** The browser refuses a profile locked on another machine, such as a container that is gone. */
function removeForeignLock(profile: string) {
  const lock = join(profile, 'SingletonLock');
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {}
}

const end = (child: ChildProcess) =>
  new Promise<void>((resolve) => {
    child.once('exit', () => resolve());
    child.once('error', () => resolve());
  });

function program() {
  const chosen = process.env.TRELLANE_CHROMIUM;
  if (chosen) return chosen;
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => NAMES.map((name) => join(folder, name)));
  const found = [...onPath, ...MAC_PROGRAMS].find((file) => existsSync(file));
  if (!found)
    throw new Error('Chromium was not found. Install it, or name it in TRELLANE_CHROMIUM.');
  return found;
}

function switches(options: ChromiumOptions) {
  const { profile, startPage, width, height, headless, debuggingPort, proxy, webRtcPolicy } =
    options;
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    `--app=${startPage}`,
    `--window-size=${width},${height}`,
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--deny-permission-prompts',
    `--disable-features=${NOT_OURS.join()}`,
    '--password-store=basic',
    ...(headless ? ['--headless=new'] : []),
    ...(proxy?.proxyRules ? [`--proxy-server=${proxy.proxyRules}`] : []),
    ...(proxy?.proxyBypassRules ? [`--proxy-bypass-list=${proxy.proxyBypassRules}`] : []),
    ...(webRtcPolicy ? [`--webrtc-ip-handling-policy=${webRtcPolicy}`] : []),
    ...(debuggingPort ? [`--remote-debugging-port=${debuggingPort}`] : []),
    // Chromium's sandbox refuses to run for root, as in a container.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}
