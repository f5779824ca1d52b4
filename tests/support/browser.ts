import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { expect } from 'vitest';
import { release } from '../../shared/extension-release.ts';

/** A person's home folder with their own browser in it, and our extension in the browser. */
export interface PersonsBrowser {
  home: string;
  /** The browser's user folder. */
  folder: string;
  /** The folder from which the extension was loaded. */
  extension: string;
  /** Where the extension reaches the app. */
  socketPath: string;
  /** Starts the browser, with switches of its own; the extension knows the cloud service at this address. */
  start(cloudOrigin: string, switches?: readonly string[]): Promise<void>;
  context: BrowserContext;
  /** The extension's own page, as its button in the toolbar shows it. */
  popup: Page;
  /** The program that the browser has started for its extension. */
  hostProcess(): number;
  /** The latest tab at such an address, as soon as there is one. */
  tabAt(address: RegExp): Promise<Page>;
  browserProcess(): number;
  remove(): Promise<void>;
}

export function placeBrowser(): PersonsBrowser {
  // Short: a system allows the path of a socket little more than the app's own part of it.
  const home = mkdtempSync('/tmp/h');
  const folder = join(home, 'browser');
  const extension = join(home, 'extension');
  const socketPath = join(
    home,
    'Library/Application Support/Brightfen Browser Bridge Dev/trellane.sock',
  );
  // Whoever loads an extension by hand has the developer mode on.
  mkdirSync(join(folder, 'Default'), { recursive: true });
  writeFileSync(
    join(folder, 'Default/Preferences'),
    JSON.stringify({ extensions: { ui: { developer_mode: true } } }),
  );
  const browser = {
    home,
    folder,
    extension,
    socketPath,
    async start(cloudOrigin, switches = []) {
      execFileSync(process.execPath, ['scripts/browser-extension.mjs', cloudOrigin, extension]);
      browser.context = await chromium.launchPersistentContext(folder, {
        executablePath: process.env.TRELLANE_CHROMIUM,
        ignoreDefaultArgs: ['--disable-extensions'],
        args: [
          `--load-extension=${extension}`,
          '--headless=new',
          '--remote-debugging-port=0',
          ...switches,
        ],
      });
      browser.context.setDefaultTimeout(60_000);
      browser.popup = await browser.context.newPage();
      await browser.popup.goto(`chrome-extension://${release.extensionId}/popup.html`);
    },
    async tabAt(address) {
      const find = () => browser.context.pages().findLast((page) => address.test(page.url()));
      await expect.poll(find).toBeDefined();
      return find() as Page;
    },
    hostProcess: () => Number(execFileSync('pgrep', ['-f', `host.mjs ${socketPath}`])),
    browserProcess: () => Number(readlinkSync(join(folder, 'SingletonLock')).split('-').at(-1)),
    async remove() {
      await browser.context?.close();
      rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  } as PersonsBrowser;
  return browser;
}
