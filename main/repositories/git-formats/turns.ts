import { setImmediate } from 'node:timers/promises';

const AT_ONCE = 100;

/** Goes through work that never waits by itself, and lets the rest of the program have its turn now and then. */
export async function* inTurns<Item>(items: Iterable<Item>, signal: AbortSignal) {
  let count = 0;
  for (const item of items) {
    if (count++ % AT_ONCE === 0) await setImmediate();
    signal.throwIfAborted();
    yield item;
  }
}
