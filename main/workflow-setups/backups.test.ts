/*
 * Checks how newestBackup chooses among several readers: by the time of capture and not by their
 * order, with empty readers skipped and a failing one refused.
 */
import { expect, test } from 'vitest';
import type { SiteCopyReceipt } from '../website-copies/index.ts';
import { newestBackup } from './backups.ts';

const website = { orgId: 'o', siteId: 's' };
const { signal } = new AbortController();
/**
 * Receipts hold nothing but capturedAt, the field that these tests compare.
 */
const backup = (capturedAt: string) => async () => ({ capturedAt }) as SiteCopyReceipt;
const newest = (...readers: (() => Promise<SiteCopyReceipt | null>)[]) =>
  newestBackup({ readers }, website, signal, async () => {});

test('the newest backup counts, whoever keeps it', async () => {
  // The second time is 16:00 UTC on 1 January, six hours after the first.
  const [old, young] = [backup('2026-01-01T10:00:00Z'), backup('2026-01-02T01:00:00+09:00')];
  expect(await newest(old, young)).toEqual(await young());
  expect(await newest(young, old)).toEqual(await young());
  expect(await newest(async () => null, old)).toEqual(await old());
  expect(await newest(async () => null)).toBeUndefined();
});

// The other reader has a good backup, yet the whole call must reject.
test('a backup that can’t be checked is not passed over', async () => {
  const broken = async () => {
    throw new Error('Copied file changed');
  };
  await expect(newest(broken, backup('2026-01-01T10:00:00Z'))).rejects.toThrow(
    'could not be checked',
  );
});
