import { expect, test, vi } from 'vitest';
import { ApiError, isSuperseded, transientApiError } from './api-error.ts';
import { ApiReads } from './api-reads.ts';

/** A request that answers when told to. */
function held() {
  const answers: ((text: string) => void)[] = [];
  const request = vi.fn(() => new Promise<string>((resolve) => answers.push(resolve)));
  return { request, answer: (index: number, text: string) => answers[index]?.(text) };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));

test('equal reads share one request while it runs, and no longer', async () => {
  const reads = new ApiReads();
  const { request, answer } = held();
  const both = Promise.all([reads.read('a', request), reads.read('a', request)]);
  answer(0, 'one');
  expect(await both).toEqual(['one', 'one']);
  const next = reads.read('a', request);
  answer(1, 'two');
  expect(await next).toBe('two');
});

test('a read that a write overtakes is sent again; the newer one is not forgotten by the older', async () => {
  const reads = new ApiReads();
  const { request, answer } = held();
  const read = reads.current('a', request);
  reads.changed();
  const newer = reads.read('a', request);
  answer(0, 'old');
  await settled();
  expect(request).toHaveBeenCalledTimes(2);
  answer(1, 'new');
  expect(await Promise.all([read, newer])).toEqual(['new', 'new']);
});

test('a read of the person before is never delivered, one that outlives a workspace is sent again', async () => {
  const reads = new ApiReads();
  const { request, answer } = held();
  const current = reads.current('a', request).catch(isSuperseded);
  const fresh = reads.fresh('b', request);
  reads.invalidate();
  answer(0, 'old');
  answer(1, 'old');
  await settled();
  answer(2, 'new');
  expect(await current).toBe(true);
  expect(await fresh).toBe('new');
});

test('four overtaken reads in a row are enough', async () => {
  const reads = new ApiReads();
  const request = vi.fn(async () => reads.changed());
  await expect(reads.current('a', request)).rejects.toThrow('The workspace changed.');
  expect(request).toHaveBeenCalledTimes(4);
});

test.each([
  [2_000, 2_250],
  [undefined, 60_250],
  [600_000, 60_250],
])('a read refused for %s ms waits and gives up the third time', async (retryAfterMs, least) => {
  const wait = vi.fn(async (_milliseconds: number) => {});
  const request = vi.fn(() => Promise.reject(new ApiError('Slow down.', 429, retryAfterMs)));
  await expect(new ApiReads().read('a', request, wait)).rejects.toThrow('Slow down.');
  expect(request).toHaveBeenCalledTimes(3);
  for (const [time] of wait.mock.calls) {
    expect(time).toBeGreaterThanOrEqual(least);
    expect(time).toBeLessThan(least + 250);
  }
});

test.each([
  [new ApiError('', 403), false],
  [new ApiError('', 429), true],
  [new ApiError('', 503), true],
  [new ApiError(''), true],
  [new Error(''), true],
])('whether trying again may help', (error, expected) => {
  expect(transientApiError(error)).toBe(expected);
});
