// `npm run bench`: measured ratios, never seconds. Each module of scripts/bench/ compares two ways in one run
// and names the ratio that must hold. Names after `--` choose modules.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium, installDisplay, root, whenEnded } from './set-up.mjs';
import { withSources } from './sources.mjs';

/** No module takes nearly as long. */
const LONGEST = 30 * 60_000;

const files = readdirSync(join(root, 'scripts/bench')).sort();
const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !files.some((file) => file.startsWith(name)));
if (unknown.length) {
  const known = files.map((file) => file.replace(/\.ts$/, '')).join(', ');
  console.error(`There is no benchmark ${unknown.join(', ')}. Choose among ${known}.`);
  process.exit(1);
}

let running;
let isOver = false;
const failed = [];
await withSources(async () => {
  installDisplay();
  process.env.TRELLANE_CHROMIUM ??= chromium();
  execFileSync(process.execPath, [join(root, 'scripts/build.mjs')], {
    cwd: root,
    stdio: 'inherit',
  });
  const temporary = mkdtempSync(join(tmpdir(), 'tb-'));
  whenEnded(() => {
    isOver = true;
    if (running) void endGroup(running.pid);
  });
  for (const file of files) {
    if (isOver || (wanted.length && !wanted.some((name) => file.startsWith(name)))) continue;
    if (!(await measured(file, temporary))) failed.push(file.replace(/\.ts$/, ''));
  }
  rmSync(temporary, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});
if (failed.length) console.log(`Not all is well with ${failed.join(', ')}.`);
process.exit(failed.length || isOver ? 1 : 0);

/** Whether all of its figures hold. Nothing that it has started outlasts it, however it ended. */
async function measured(file, temporary) {
  running = spawn(process.execPath, [join(root, 'scripts/measure.mjs'), file], {
    stdio: 'inherit',
    env: { ...process.env, TMPDIR: temporary },
    // It leads a group of processes, which is ended as a whole.
    detached: true,
  });
  const slow = setTimeout(() => {
    console.error(`${file} has not come to an end.`);
    void endGroup(running.pid);
  }, LONGEST);
  const [code] = await once(running, 'exit');
  clearTimeout(slow);
  await endGroup(running.pid);
  return code === 0;
}

/** Politely at first: programs that lead groups of their own are ended by those that have started them. */
async function endGroup(leader) {
  for (const signal of ['SIGTERM', 'SIGKILL']) {
    for (let tries = 0; tries < 50 && signalGroup(leader, signal); tries++) await pause(100);
  }
}

/** Whether any of them was there to hear it. */
function signalGroup(leader, signal) {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}
