import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { freePort } from '../../stand-ins/free-port.ts';
import { ratioOf } from '../measuring.ts';

const RUNS = 15;
const LIMIT = 1.3;
/** Until then the page has surely been painted; joining it earlier would delay it. */
const PAINT_TIME = 2500;

const built = (path: string) => new URL(`../../dist/${path}`, import.meta.url);

/** The app's window appears about as soon as a plain browser would show the same page. */
export async function measure() {
  const display = await openDisplay();
  const ratio = await ratioOf(
    () => firstPaint(startApp),
    () => firstPaint(startPlain),
    RUNS,
  );
  display?.kill();
  return [{ name: "the window's first paint, to plain Chromium's", ratio, limit: LIMIT }];
}

/** Without a display a window is measured on a virtual one: a headless browser starts differently. */
async function openDisplay() {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  await once(display, 'spawn').catch(() => {
    throw new Error('The window is measured on a display. Install Xvfb, or run this on a desktop.');
  });
  const [number] = await once(display.stdio[3] as Readable, 'data');
  process.env.DISPLAY = `:${String(number).trim()}`;
  return display;
}

type Start = (switches: string[]) => ChildProcess;

const startPlain: Start = (switches) =>
  spawn(
    process.env.TRELLANE_CHROMIUM ?? 'chromium',
    [
      ...switches,
      '--no-first-run',
      '--allow-file-access-from-files',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--app=${built('renderer/index.html').href}`,
    ],
    { stdio: 'ignore' },
  );

const startApp: Start = (switches) =>
  spawn(process.execPath, [built('main/index.js').pathname, ...switches], {
    stdio: 'ignore',
    // Node would read further certificates before anything else, which neither the real shell nor plain Chromium does.
    env: { ...process.env, TRELLANE_PLATFORM: 'macos', NODE_EXTRA_CA_CERTS: undefined },
  });

/** From the start of the process to the first paint of the interface, in milliseconds. */
async function firstPaint(start: Start) {
  const profile = mkdtempSync(join(tmpdir(), 'first-paint-'));
  const port = await freePort();
  const begun = Date.now();
  const child = start([`--user-data-dir=${profile}`, `--remote-debugging-port=${port}`]);
  const ended = once(child, 'exit');
  const painted = await paintTime(port);
  child.kill('SIGTERM');
  await ended;
  // The browser's helpers still write for a moment.
  await rm(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  return painted - begun;
}

async function paintTime(port: number): Promise<number> {
  await pause(PAINT_TIME);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [page] = browser.contexts().flatMap((context) => context.pages());
  const time = await page?.evaluate(() => {
    const paint = performance.getEntriesByName('first-paint')[0];
    return paint && performance.timeOrigin + paint.startTime;
  });
  await browser.close();
  if (!time) throw new Error('The window showed nothing.');
  return time;
}
