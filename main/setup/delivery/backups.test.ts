/*
 * Checks `backupsOf` with readers that answer from memory: the order of what they find, and that
 * one failing reader fails the whole call.
 */
import { expect, test } from 'vitest';
import type { SiteCopyReceipt } from '../../copies/jobs/index.ts';
import { backupsOf } from './backups.ts';

const website = { orgId: 'o', siteId: 's' };
const { signal } = new AbortController();
const backup = (capturedAt: string) => async () => ({ capturedAt }) as SiteCopyReceipt;
const all = (...readers: (() => Promise<SiteCopyReceipt | null>)[]) =>
  backupsOf({ readers }, website, signal, async () => {});

test('the newest backup comes first, whoever keeps it', async () => {
  // With its offset, the second time is 16:00 UTC on 1 January, six hours after the first. Both
  // orders of readers have to give the same list.
  const [old, young] = [backup('2026-01-01T10:00:00Z'), backup('2026-01-02T01:00:00+09:00')];
  const inOrder = [await young(), await old()];
  expect(await all(old, young)).toEqual(inOrder);
  expect(await all(young, old)).toEqual(inOrder);
  expect(await all(async () => null, old)).toEqual([await old()]);
});

test('a backup that can’t be checked is not passed over', async () => {
  // The good backup beside it must not be returned alone.
  const broken = async () => {
    throw new Error('Copied file changed');
  };
  await expect(all(broken, backup('2026-01-01T10:00:00Z'))).rejects.toThrow(
    /could not be checked[\s\S]*Copied file changed/,
  );
});
