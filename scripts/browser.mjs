// `npm run browser`: a browser of its own with our extension in it. For the app that `npm start` runs, it
// stands for the person's own Chrome.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { browserFolder, chromium, installPackages, root, whenEnded } from './set-up.mjs';

installPackages();
const program = chromium();
if (!program) {
  console.error('Install Chromium, then run "npm run browser" again.');
  process.exit(1);
}
const { writeExtensionFor } = await import('./browser-extension.mjs');
const cloudOrigin = process.env.TRELLANE_API_ORIGIN || 'http://localhost:4310';
const extension = join(root, '.trellane/browser-extension');
await writeExtensionFor(cloudOrigin, extension);

const headless =
  process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
/** Leads to what `npm start` plays of the services that people connect, once it has run. */
const toServices = join(root, '.trellane/website-server/browser-switches.json');
const portFile = join(browserFolder, 'DevToolsActivePort');
rmSync(portFile, { force: true });
const browser = spawn(
  program,
  [
    `--user-data-dir=${browserFolder}`,
    `--load-extension=${extension}`,
    '--no-first-run',
    // By it the app's pages get here: a browser without a window takes no address in another way.
    '--remote-debugging-port=0',
    ...(existsSync(toServices) ? JSON.parse(readFileSync(toServices, 'utf8')) : []),
    ...(headless ? ['--headless=new'] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `${cloudOrigin}/browser-extension`,
  ],
  { stdio: 'ignore' },
);
browser.on('exit', (code) => process.exit(code ?? 0));
whenEnded(() => browser.kill('SIGTERM'));

console.log(
  'Open Browser Bridge from the toolbar and choose "Enable browser connection". The app finds this browser from then on.',
);
if (headless)
  console.log(
    `There is no display, so the browser is not shown. To look at it, open chrome://inspect in a Chromium on this computer and add localhost:${await debuggingPort()}.`,
  );

async function debuggingPort() {
  for (;;) {
    try {
      return readFileSync(portFile, 'utf8').split('\n')[0];
    } catch {
      await pause(100);
    }
  }
}
