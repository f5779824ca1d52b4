import { afterEach, expect, test, vi } from 'vitest';
import { CloudRequestError } from '../../base/errors/index.ts';
import { patiently } from './patience.ts';

afterEach(() => void vi.useRealTimers());

test('a cloud that is away for a moment ends nothing, and a refusal does at once', async () => {
  vi.useFakeTimers();
  let failure: Error | undefined = new TypeError('fetch failed');
  const admit = patiently(async () => {
    if (failure) throw failure;
  });
  await admit();
  vi.advanceTimersByTime(119_000);
  failure = new CloudRequestError('The service starts anew.', 503);
  await admit();
  failure = undefined;
  await admit();

  failure = new TypeError('fetch failed');
  vi.advanceTimersByTime(60_000);
  await admit();
  vi.advanceTimersByTime(120_000);
  await expect(admit()).rejects.toThrow('fetch failed');

  failure = undefined;
  await admit();
  failure = new CloudRequestError('You have no access to this website.', 403);
  await expect(admit()).rejects.toThrow('no access');
});
