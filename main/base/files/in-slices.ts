import { setImmediate } from 'node:timers/promises';

/** In milliseconds: nobody notices it in the window. */
const SLICE = 5;

/**
 * Does work that asks the disk without a wait, for thousands of small files: a promise for each takes many times as long
 * as the work itself. The rest of the program has its turn in between.
 */
export async function inSlices<Item>(
  items: Iterable<Item>,
  work: (item: Item) => void | Promise<void>,
) {
  let begun = performance.now();
  for (const item of items) {
    if (performance.now() - begun > SLICE) {
      await setImmediate();
      begun = performance.now();
    }
    await work(item);
  }
}
