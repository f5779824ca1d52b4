/*
 * Tests with a fake clock how long access outlives checks that fail or stay silent, and that a
 * refusal for good ends it at once. Each sign of a pattern answers the checks of one 20-second
 * turn.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LocalRuntimeAccessLost } from '../app/index.ts';
import { keepConfirmed } from './keep-alive.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Each turn of 20 seconds as one sign: confirmed (+), failed (-), silent (?), refused for good (x). */
async function lastsFor(turns: string) {
  const lost = vi.fn();
  let turn = 0;
  const end = keepConfirmed(async () => {
    const answer = turns[turn];
    if (answer === '?') await new Promise(() => {});
    if (answer === 'x') throw new LocalRuntimeAccessLost('Local runtime access was revoked.');
    if (answer === '-') throw new Error('The cloud service can’t be reached.');
  }, lost);
  for (; turn < turns.length && !lost.mock.calls.length; turn++)
    await vi.advanceTimersByTimeAsync(20_000);
  // The number of turns until the loss, or undefined if access outlasted the pattern.
  const lasted = lost.mock.calls.length ? turn : undefined;
  end();
  return lasted;
}

// In the second row the first failure comes at 60 seconds and the loss at 180, the ninth turn. In
// the third, a confirmation after six failures starts the count anew.
test.each([
  ['+++x', 4],
  // 120 seconds after the first check that failed.
  ['++-------', 9],
  ['++------+------+', undefined],
  ['+????????', 9],
])('%s', async (turns, lasted) => {
  expect(await lastsFor(turns)).toBe(lasted);
});

test('a computer that slept for five minutes has its minute to find the network', async () => {
  const lost = vi.fn();
  let isOnline = true;
  const end = keepConfirmed(async () => {
    if (!isOnline) throw new Error('The cloud service can’t be reached.');
  }, lost);
  await vi.advanceTimersByTimeAsync(40_000);
  isOnline = false;
  await vi.advanceTimersByTimeAsync(20_000);
  // Moves the clock without running timers, as sleep does.
  vi.setSystemTime(Date.now() + 300_000);
  await vi.advanceTimersByTimeAsync(60_000);
  isOnline = true;
  await vi.advanceTimersByTimeAsync(200_000);
  expect(lost).not.toHaveBeenCalled();
  end();
});
