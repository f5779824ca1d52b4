import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { freePort } from '../../stand-ins/free-port.ts';
import { patient } from './launch-browser.ts';

const dist = fileURLToPath(new URL('../../dist/', import.meta.url));

/**
 * Environment of an app that no test starts again. Its window runs in Chromium's engine alone, which costs less and
 * loses what a page has kept in the last seconds before the end.
 */
export const startedOnce = { TRELLANE_CHROMIUM: process.env.TRELLANE_HEADLESS_SHELL ?? '' };

interface AppOptions {
  apiOrigin: string;
  /** A profile folder of an earlier start, to start the app again. */
  profile?: string;
  environment?: Record<string, string>;
  switches?: string[];
  /** A packaged app in place of the build for development. */
  program?: string;
  /** The window counts what is used of it, in a frame that takes a process of its own. */
  isCounted?: boolean;
}

/** The built app as a person has it, in a headless Chromium, with the test as its mouse and keyboard. */
export interface RunningApp {
  page: Page;
  browser: Browser;
  process: ChildProcess;
  profile: string;
  /** Everything the app has opened in the system so far: web pages, folders, mail addresses. */
  opened(): string[];
  /** Starts the app a second time, as the system does when somebody follows one of its links. */
  openLink(link?: string): Promise<void>;
  /** Joins the window again after its page's process has died. */
  rejoin(): Promise<void>;
  /** Ends the app and its browser in one moment, as a crash of the system does. */
  kill(): Promise<void>;
  /** Ends the app as the system would, and waits until it has gone. */
  stop(): Promise<void>;
}

export async function startApp(options: AppOptions): Promise<RunningApp> {
  const profile = options.profile ?? newProfile(options);
  const openedFile = join(profile, 'opened.txt');
  const opener = join(profile, 'open.sh');
  writeFileSync(opener, `#!/bin/sh\nprintf '%s\\n' "$1" >> '${openedFile}'\n`, { mode: 0o755 });
  const port = await freePort();
  const { program = process.execPath } = options;
  const script = options.program ? [] : [join(dist, 'main/index.js')];
  const launch = (...values: string[]) =>
    spawn(program, [...script, `--user-data-dir=${profile}`, '--headless', ...values], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...process.env,
        TRELLANE_API_ORIGIN: options.apiOrigin,
        TRELLANE_PLATFORM: 'macos',
        TRELLANE_SHELL: '/bin/bash',
        TRELLANE_OPEN_WITH: opener,
        ...options.environment,
      },
    });

  const app = launch(`--remote-debugging-port=${port}`, ...(options.switches ?? []));
  const ended = new Promise<void>((resolve) => app.once('exit', () => resolve()));
  const browser = await connected(port, app);
  const running: RunningApp = {
    page: await mainPage(browser),
    browser,
    process: app,
    profile,
    opened: () => readLines(openedFile),
    async openLink(link) {
      const second = launch(...(link ? [link] : []));
      await new Promise((resolve) => second.once('exit', resolve));
    },
    async rejoin() {
      // A connection that saw the page die, or came before the next one, never gets an answer from it.
      for (let page: Page | undefined; !page; ) {
        void running.browser.close();
        running.browser = await connected(port, app);
        page = await Promise.race([mainPage(running.browser), pause(5000).then(() => undefined)]);
        if (page) running.page = page;
      }
    },
    async kill() {
      // Some end with their parent before it is their turn.
      spawnSync('kill', ['-KILL', ...withDescendants(app.pid ?? 0).map(String)]);
      await ended;
      await running.browser.close().catch(() => {});
    },
    async stop() {
      app.kill('SIGTERM');
      await ended;
      await running.browser.close().catch(() => {});
    },
  };
  return running;
}

function newProfile({ isCounted = false }: AppOptions) {
  const profile = mkdtempSync(join(tmpdir(), 'app-'));
  const browser = join(profile, 'browser/Default');
  mkdirSync(browser, { recursive: true });
  writeFileSync(join(browser, 'Preferences'), JSON.stringify({ enable_do_not_track: !isCounted }));
  return profile;
}

function withDescendants(id: number): number[] {
  const lines = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' }).trim().split('\n');
  const all = lines.map((line) => line.trim().split(/\s+/).map(Number));
  const found = [id];
  for (const parent of found)
    found.push(...all.filter((other) => other[1] === parent).map(([child = 0]) => child));
  return found;
}

/** The window's own page, once it shows the interface. */
async function mainPage(browser: Browser): Promise<Page> {
  for (;;) {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((candidate) => new URL(candidate.url()).pathname === '/index.html');
    if (page) {
      await page.waitForSelector('#root > *');
      return page;
    }
    await pause(50);
  }
}

async function connected(port: number, app: ChildProcess): Promise<Browser> {
  while (app.exitCode === null && app.signalCode === null) {
    const answer = await fetch(`http://127.0.0.1:${port}/json/version`).catch(() => undefined);
    if (answer?.ok) return patient(await chromium.connectOverCDP(`http://127.0.0.1:${port}`));
    await pause(50);
  }
  const end = app.signalCode ?? `exit code ${app.exitCode}`;
  throw new Error(`The app ended before its window opened: ${end}.`);
}

function readLines(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').split('\n').filter(Boolean);
  } catch {
    return [];
  }
}
