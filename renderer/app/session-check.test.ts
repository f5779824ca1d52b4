/*
 * Checks that overlapping session checks cannot overwrite a newer answer with an older one, that
 * failures are passed on, and when a signed-out window tries again.
 */
import { expect, test, vi } from 'vitest';
import { createSessionCheck, retryWhileSignedOut } from './session-check.ts';

// The second check answers first and is applied. The retry adds no third run while the first still
// waits, and 'first' is then dropped, though finished is called for both.
test('of two checks only the one started last counts, and none is added while one waits', async () => {
  const answers: ((user: string) => void)[] = [];
  const applied = vi.fn();
  const finished = vi.fn();
  const run = vi.fn(() => new Promise<string>((resolve) => answers.push(resolve)));
  const session = createSessionCheck(run, applied, finished);
  const both = [session.check(), session.check()];
  answers[1]?.('second');
  await both[1];
  session.retry();
  expect(run).toHaveBeenCalledTimes(2);
  answers[0]?.('first');
  await both[0];
  expect(applied.mock.calls).toEqual([['second', undefined]]);
  expect(finished).toHaveBeenCalledTimes(2);
});

test('a failed check tells its failure in place of a person', async () => {
  const applied = vi.fn();
  const failure = new Error('Offline');
  await createSessionCheck(() => Promise.reject(failure), applied).check();
  expect(applied).toHaveBeenCalledExactlyOnceWith(undefined, failure);
});

// Three tries: one from the timer within 15,000 ms, one from 'online', one from 'focus'. A tick
// while hidden adds none, and after stop() neither the timer nor focus does.
test('signed out, the window tries again while it is seen', () => {
  vi.useFakeTimers();
  const retry = vi.fn();
  const target = new EventTarget();
  let visible = true;
  const stop = retryWhileSignedOut(retry, target as Window, () => visible);
  vi.advanceTimersByTime(15_000);
  target.dispatchEvent(new Event('online'));
  target.dispatchEvent(new Event('focus'));
  expect(retry).toHaveBeenCalledTimes(3);
  visible = false;
  vi.advanceTimersByTime(15_000);
  visible = true;
  stop();
  vi.advanceTimersByTime(15_000);
  target.dispatchEvent(new Event('focus'));
  expect(retry).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});
