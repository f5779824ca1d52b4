import { setImmediate } from 'node:timers/promises';

const MOST_AT_ONCE = 32;

/** Does the work for every item, some of them at a time; the first failure ends it. */
export async function inGroups<Item>(
  items: readonly Item[],
  work: (item: Item) => Promise<unknown>,
) {
  const waiting = items[Symbol.iterator]();
  const worker = async () => {
    for (const item of { [Symbol.iterator]: () => waiting }) {
      // The work may never have to wait, and the rest of the program must not wait for all of it.
      await setImmediate();
      await work(item);
    }
  };
  await Promise.all(Array.from({ length: Math.min(MOST_AT_ONCE, items.length) }, worker));
}
