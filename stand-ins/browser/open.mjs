#!/usr/bin/env node
// Stands in for the program with which macOS opens things, as far as the app uses it:
//   open.mjs -a "Google Chrome" ADDRESS    in the browser that `npm run browser` has started
//   open.mjs -R PATH                       shown in its folder
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const [option, ...rest] = process.argv.slice(2);
if (option === '-a' && rest.length === 2) await openAddress(rest[1]);
else if (option === '-R' && rest.length === 1) reveal(rest[0]);
else fail(`usage: open.mjs -a "Google Chrome" ADDRESS | -R PATH`);

async function openAddress(address) {
  try {
    const portFile = join(process.env.TRELLANE_BROWSER_FOLDER, 'DevToolsActivePort');
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    const answer = await fetch(`http://127.0.0.1:${port}/json/new?${encodeURIComponent(address)}`, {
      method: 'PUT',
    });
    if (!answer.ok) throw new Error(answer.statusText);
  } catch {
    fail(`Unable to find application named '${rest[0]}'`);
  }
}

function reveal(path) {
  if (!existsSync(path)) fail(`The file ${path} does not exist.`);
  console.log(`To be shown in its folder: ${path}`);
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
    spawn('xdg-open', [dirname(path)], { stdio: 'ignore', detached: true })
      .on('error', () => {})
      .unref();
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
