import { expect, test } from 'vitest';
import { optionalContext } from './index.ts';

const never = () => new Promise<never>(() => {});

test('a value passes, a failure and a late answer give nothing', async () => {
  expect(await optionalContext(async () => 'ready')).toBe('ready');
  expect(await optionalContext(async () => Promise.reject(new Error('no')))).toBeUndefined();
  let told: unknown;
  const late = (signal: AbortSignal) => {
    signal.addEventListener('abort', () => {
      told = signal.reason;
    });
    return never();
  };
  expect(await optionalContext(late, undefined, 5)).toBeUndefined();
  expect(told).toEqual(new Error('Optional context preparation timed out'));
});

test('the caller’s cancellation wins, also over a value that comes with it', async () => {
  const caller = new AbortController();
  const waiting = optionalContext(never, caller.signal);
  caller.abort(new Error('Stopped.'));
  await expect(waiting).rejects.toThrow('Stopped.');
  await expect(optionalContext(async () => 1, caller.signal)).rejects.toThrow('Stopped.');
  const other = new AbortController();
  const both = optionalContext(async () => {
    other.abort(new Error('Stopped.'));
    return 1;
  }, other.signal);
  await expect(both).rejects.toThrow('Stopped.');
});
