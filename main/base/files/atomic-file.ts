import { randomUUID } from 'node:crypto';
import { lstatSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm, symlink, writeFile } from 'node:fs/promises';
import { move, moveSync } from '../../../shared/move.ts';

// Whatever takes a path's place is made beside it first: readers see the old content or the new one, never
// a part, and after a failure the old one still stands. It is on the disk before, as a power cut would leave the name
// with nothing in it.

const besides = (path: string) => `${path}.${randomUUID()}.tmp`;
/** No other account can read it, and nothing that stands there already is written through. */
const OWN = { flag: 'wx', mode: 0o600, flush: true } as const;

/** Replaces a file in one step, unless the signal has fired by then. It is private unless a mode is given. */
export const atomicFile = (
  target: string,
  content: string | Uint8Array,
  signal?: AbortSignal,
  mode: number = OWN.mode,
) =>
  takePlace(
    target,
    (made) => writeFile(made, content, { ...OWN, mode }),
    () => signal?.throwIfAborted(),
  );

/**
 * The same for a file in which somebody else may be writing; null stands for no file. Answers false, and changes nothing,
 * unless it still holds what was read.
 */
export async function atomicExchange(
  target: string,
  { from, to }: { from: Buffer | null; to: string | null },
  mode: number,
): Promise<boolean> {
  const isStill = () => {
    const stands = lstatSync(target, { throwIfNoEntry: false });
    return from ? stands?.isFile() === true && readFileSync(target).equals(from) : !stands;
  };
  if (to === null) {
    const isGone = isStill();
    if (isGone) rmSync(target, { force: true });
    return isGone;
  }
  const other = new Error('Somebody has changed the file meanwhile.');
  try {
    await takePlace(
      target,
      (made) => writeFile(made, to, { ...OWN, mode }),
      () => {
        if (!isStill()) throw other;
      },
    );
    return true;
  } catch (error) {
    if (error === other) return false;
    throw error;
  }
}

/** The same for what is soon written anew: it does not wait for the disk, and may be lost in a power cut. */
export const atomicRewrite = (target: string, content: string) =>
  takePlace(target, (made) => writeFile(made, content, { ...OWN, flush: false }));

/** The same for a program. */
export const atomicProgram = (target: string, content: string) =>
  takePlace(target, (made) => writeFile(made, content, { ...OWN, mode: 0o700 }));

/** The same for a link. */
export const atomicLink = (link: string, target: string, signal?: AbortSignal) =>
  takePlace(
    link,
    (made) => symlink(target, made),
    () => signal?.throwIfAborted(),
  );

/**
 * Replaces a private file without a wait, where the process may end next or two writes must keep their order. Nothing else
 * goes on until the disk has it: without `flush` it is quicker, and may be lost in a power cut.
 */
export function atomicFileSync(
  target: string,
  content: string | Uint8Array,
  { flush } = { flush: true },
) {
  const made = besides(target);
  try {
    writeFileSync(made, content, { ...OWN, flush });
    moveSync(made, target);
  } catch (error) {
    rmSync(made, { force: true });
    throw error;
  }
}

async function takePlace(
  path: string,
  make: (made: string) => Promise<void>,
  /** Fails where it must not be done any more. */
  admit?: () => void,
) {
  const made = besides(path);
  try {
    await make(made);
    admit?.();
    await move(made, path);
  } catch (error) {
    await rm(made, { force: true });
    throw error;
  }
}
