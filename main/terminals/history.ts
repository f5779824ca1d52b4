import { closeSync, constants, fstatSync, mkdirSync, openSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { z } from 'zod';
import { maxOutput, terminalProgram } from '../../shared/bridge/index.ts';
import { hasCode } from '../base/errors/index.ts';
import { atomicFileSync } from '../base/files/index.ts';

// All of it happens without a wait: a terminal is saved for the last time while the app quits, and of two
// writes the later one has to stand.

const savedState = z.object({
  program: terminalProgram,
  output: z.string().max(maxOutput),
  exitCode: z.int().nullable(),
  /** The conversation of Claude Code in this tab. */
  claudeSession: z.uuid().nullable(),
});
type SavedState = z.infer<typeof savedState>;

/** A character takes six bytes at most, as an escape. */
const MAX_BYTES = 6 * maxOutput + 1024;

/** Nothing when nothing was saved; fails when what stands there is not this app's own file. */
export function readHistory(file: string): SavedState | undefined {
  const descriptor = openOwn(file);
  if (descriptor === undefined) return undefined;
  try {
    const found = fstatSync(descriptor);
    if (!found.isFile() || found.nlink !== 1 || found.size > MAX_BYTES)
      throw new Error('The saved terminal output was replaced.');
    return savedState.parse(JSON.parse(readFileSync(descriptor, 'utf8')));
  } finally {
    closeSync(descriptor);
  }
}

function openOwn(file: string): number | undefined {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  try {
    return openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/** Replaces the file in one step, readable for this account alone. */
export function writeHistory(file: string, state: SavedState) {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  // While a program writes, this comes twice a second.
  atomicFileSync(file, JSON.stringify(state), { flush: false });
}
