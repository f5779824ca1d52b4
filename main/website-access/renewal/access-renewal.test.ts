import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CloudRequestError } from '../../base/errors/index.ts';
import { keepProjectRunAlive } from './index.ts';

const TAIL = ' Work stopped; inspect any unfinished change before retrying.';
const UNREACHABLE =
  "Trellane could not reach its cloud service to keep this response's website access active.";
const refusal = (status: number, text = 'Gone.') => new CloudRequestError(text, status);

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** An access whose renewals end like this, one a minute, and what the person is told when it is lost. */
async function told(minutes: number, renewal: (minute: number) => Promise<unknown>) {
  const lost = vi.fn();
  let minute = 0;
  const renew = () => renewal(++minute);
  keepProjectRunAlive({ renew, signal: new AbortController().signal, lost });
  await vi.advanceTimersByTimeAsync(minutes * 60_000);
  return lost.mock.calls.flat();
}

test.each([
  ['a refusal ends the work at once', 403, 1, [`Gone.${TAIL}`]],
  ['a busy cloud does not', 429, 7, []],
  ['nor does a broken one, for eight minutes', 500, 7, []],
  ['then the work ends, once', 500, 20, [UNREACHABLE + TAIL]],
])('%s', async (_name, status, minutes, messages) => {
  expect(await told(minutes, () => Promise.reject(refusal(status)))).toEqual(messages);
});

test('a computer that has slept has its eight minutes before it', async () => {
  const lost = vi.fn();
  const renew = () => Promise.reject(new TypeError('fetch failed'));
  keepProjectRunAlive({ renew, signal: new AbortController().signal, lost });
  vi.setSystemTime(Date.now() + 9 * 60 * 60_000);
  await vi.advanceTimersByTimeAsync(7 * 60_000);
  expect(lost).not.toHaveBeenCalled();
});

test('one renewal that succeeds gives eight more minutes', async () => {
  const renewal = async (minute: number) => {
    if (minute !== 7) throw new TypeError('fetch failed');
  };
  expect(await told(14, renewal)).toEqual([]);
  expect(await told(15, renewal)).toHaveLength(1);
});

test('a long refusal is told in one short line', async () => {
  const text = `Access\n  was withdrawn. ${'x'.repeat(500)}`;
  const [message] = await told(1, () => Promise.reject(refusal(404, text)));
  expect(message).toMatch(/^Access was withdrawn\. x+ Work stopped;/);
  expect(message).toHaveLength(300 + TAIL.length);
});

test('a slow renewal is not joined by another, and one after the end says nothing', async () => {
  const lost = vi.fn();
  let fail = (_error: Error) => {};
  const renew = vi.fn(
    () =>
      new Promise((_resolve, reject) => {
        fail = reject;
      }),
  );
  const stop = keepProjectRunAlive({ renew, signal: new AbortController().signal, lost });
  await vi.advanceTimersByTimeAsync(180_000);
  expect(renew).toHaveBeenCalledOnce();
  stop();
  fail(refusal(403));
  await vi.advanceTimersByTimeAsync(180_000);
  expect(renew).toHaveBeenCalledOnce();
  expect(lost).not.toHaveBeenCalled();
});
