// Replaces the app by its next version once it has quit: `ShipIt <label> <installation file>`.
import { spawn } from 'node:child_process';
import { readFileSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { bundlePlaces } from './bundle.ts';
import { type Installation, installation } from './installation.ts';

const file = process.argv[3] ?? '';
const read = (): Installation => installation.parse(JSON.parse(readFileSync(file, 'utf8')));

function isRunning(id: number) {
  try {
    return process.kill(id, 0);
  } catch {
    return false;
  }
}

while (isRunning(read().process)) await pause(50);
const { bundle, update, reopen } = read();
const former = `${bundle}.former`;
renameSync(bundle, former);
renameSync(update, bundle);
rmSync(former, { recursive: true });
rmSync(dirname(update), { recursive: true });
rmSync(file);
if (reopen) {
  // This variable has made the app's program run this script.
  const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env;
  const { program } = bundlePlaces(bundle);
  spawn(program, reopen, { env, detached: true, stdio: 'ignore' }).unref();
}
