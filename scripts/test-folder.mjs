// Everything that tests write to the temporary folder goes into one, removed at the end of the run.
import { spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { headlessShell } from './set-up.mjs';

export default function setup() {
  // Runs for each project of tests. They share what the first one has made.
  if (process.env.TRELLANE_TEST_FOLDER) return;
  const folder = mkdtempSync(join(tmpdir(), 'tt-'));
  process.env.TMPDIR = process.env.TRELLANE_TEST_FOLDER = folder;
  process.env.TRELLANE_HEADLESS_SHELL = headlessShell() ?? process.env.TRELLANE_CHROMIUM;
  if (process.platform !== 'win32') {
    for (const name of ['TRELLANE_CHROMIUM', 'TRELLANE_HEADLESS_SHELL'])
      process.env[name] = quickBrowser(join(folder, name.toLowerCase()), process.env[name]);
  }
  // Each of thousands of programs would read all of these certificates first. Tests have their own.
  delete process.env.NODE_EXTRA_CA_CERTS;
  return () => {
    // Nobody waits for it: after a whole run this takes a quarter of a minute.
    const options = { recursive: true, force: true, maxRetries: 20, retryDelay: 50 };
    const removal = `fs.rmSync(${JSON.stringify(folder)}, ${JSON.stringify(options)})`;
    spawn(process.execPath, ['-e', removal], { detached: true, stdio: 'ignore' }).unref();
  };
}

/** Most pages of tests live for seconds: their code would be optimized for longer than it runs. */
function quickBrowser(file, program) {
  const options = '--js-flags=--max-optimized-bytecode-size=0 --no-maglev';
  const lines = ['#!/bin/sh', `exec '${program}' '${options}' "$@"`];
  // The engine alone knows no windows of apps: their page is its first one.
  if (program === headlessShell())
    lines.splice(1, 0, `for i; do case $i in --app=*) set -- "$@" "\${i#--app=}" ;; esac; done`);
  writeFileSync(file, `${lines.join('\n')}\n`, { mode: 0o755 });
  return file;
}
