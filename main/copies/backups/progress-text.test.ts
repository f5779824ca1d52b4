import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SiteCopyView } from '../../../shared/bridge/index.ts';
import { createProgressText } from './progress-text.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a backup tells how much of it is done, and how long the rest takes', () => {
  const text = createProgressText();
  const MB = 1024 ** 2;
  const copying = (done: number) => ({
    job: {
      phase: 'copying-files',
      ...{ filesCopied: done, expectedFiles: 400, bytesCopied: done * MB, expectedBytes: 400 * MB },
    },
  });
  const told = [
    { export: { filesCopied: 12, bytesCopied: 3 * MB } },
    copying(0),
    copying(100),
    { job: { phase: 'saving-backup', checked: 0.5 } },
    { ready: true },
  ].map((view) => {
    vi.advanceTimersByTime(60_000);
    // It is asked for every two seconds.
    vi.setSystemTime(Date.now() - 40_000);
    return text(view as unknown as SiteCopyView);
  });
  expect(told).toEqual([
    'Reading the website on its server. Files so far: 12 (3.0 MB).',
    'Copying the current website files and database. Done so far: 0% (0/400 files, 0.0 MB/400.0 MB).',
    'Copying the current website files and database. Done so far: 25% (100/400 files, 100.0 MB/400.0 MB). About 1 min left.',
    'Restoring and verifying the separate backup. Done so far: 50%.',
    'Fresh website copy and recovery backup verified.',
  ]);
});
