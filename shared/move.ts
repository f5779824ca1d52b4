import { renameSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';

// Windows moves nothing while anybody reads it, or what stands in its new place. Its virus scanner does that with every
// new file, for a moment.
const HELD = ['EPERM', 'EACCES', 'EBUSY'];
const PAUSES = [10, 20, 50, 100, 200, 400, 800];
/** Nothing else goes on meanwhile. */
const SHORT_PAUSES = PAUSES.slice(0, 5);

const isHeld = (error: unknown) => HELD.includes(String((error as NodeJS.ErrnoException).code));

/** Moves a file or folder to its new place, once nobody holds it there or here. */
export async function move(from: string, to: string) {
  for (const milliseconds of PAUSES)
    try {
      return await rename(from, to);
    } catch (error) {
      if (!isHeld(error)) throw error;
      await pause(milliseconds);
    }
  await rename(from, to);
}

/** The same without a wait for anybody else. */
export function moveSync(from: string, to: string) {
  for (const milliseconds of SHORT_PAUSES)
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!isHeld(error)) throw error;
      // Not every shell lets its main thread sleep.
      for (const end = performance.now() + milliseconds; performance.now() < end; );
    }
  renameSync(from, to);
}
