/*
 * Checks when closing has to ask, and how a held quit is let go, on fake timers so that the ten
 * seconds of the longest hold pass at once. `scene` builds a quit sequence around one running
 * reply, and its `request` tells whether the quit was prevented. A test ends the reply by emptying
 * `runs` and calling `saved`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { asksBeforeClosing, createQuitSequence } from './index.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [[], [], false],
  [['tick'], ['tick'], false],
  [['tick', 'reply'], ['tick'], true],
])('with the runs %j, of which %j only look for work, closing asks: %s', (runs, polling, asks) => {
  expect(asksBeforeClosing(runs, new Set(polling))).toBe(asks);
});

function scene(stops: () => Promise<unknown>[] = () => []) {
  // The promise runs its function at once, so `saved` is already `resolve` when `scene` returns
  // it.
  let saved = () => {};
  const settled = new Promise<void>((resolve) => {
    saved = resolve;
  });
  const cancel = vi.fn();
  const runs = new Map([['reply', { cancel, settled }]]);
  const quit = vi.fn();
  const first = vi.fn();
  const handle = createQuitSequence({ runs, first: [first], last: [], stops, quit });
  const request = () => {
    const preventDefault = vi.fn();
    handle({ preventDefault });
    return preventDefault.mock.calls.length > 0;
  };
  return { saved, runs, cancel, quit, first, request };
}

test('quitting waits until a stopped reply is saved, and for a failed stop no longer', async () => {
  const { saved, runs, cancel, quit, first, request } = scene(() => [
    Promise.reject(new Error('no')),
  ]);
  expect(request()).toBe(true);
  expect(request()).toBe(true);
  expect(cancel).toHaveBeenCalled();
  // Half of the longest hold: the failed stop has settled, the reply has not.
  await vi.advanceTimersByTimeAsync(5000);
  expect(quit).not.toHaveBeenCalled();
  runs.clear();
  saved();
  await vi.advanceTimersByTimeAsync(0);
  expect(quit).toHaveBeenCalledOnce();
  expect(request()).toBe(false);
  expect(first).toHaveBeenCalledTimes(3);
});

test('a reply that never settles holds the quit only for a while', async () => {
  const { quit, request } = scene();
  request();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(quit).toHaveBeenCalledOnce();
  // The reply is still in `runs`, yet a released quit is not prevented again.
  expect(request()).toBe(false);
});

test('without anything to wait for, the quit goes through at once', () => {
  const { runs, request } = scene();
  runs.clear();
  expect(request()).toBe(false);
});
