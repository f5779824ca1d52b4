// Everything that tests write to the temporary folder goes into one, removed at the end of the run.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function setup() {
  // Runs for each project of tests. They share what the first one has made.
  if (process.env.TRELLANE_TEST_FOLDER) return;
  const folder = mkdtempSync(join(tmpdir(), 'tt-'));
  process.env.TMPDIR = process.env.TRELLANE_TEST_FOLDER = folder;
  if (process.platform !== 'win32') process.env.TRELLANE_CHROMIUM = quickBrowser(folder);
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
}

/** Most pages of tests live for seconds: their code would be optimized for longer than it runs. */
function quickBrowser(folder) {
  const program = join(folder, 'chromium');
  const options = '--js-flags=--max-optimized-bytecode-size=0 --no-maglev';
  const lines = ['#!/bin/sh', `exec '${process.env.TRELLANE_CHROMIUM}' '${options}' "$@"`];
  writeFileSync(program, `${lines.join('\n')}\n`, { mode: 0o755 });
  return program;
}
