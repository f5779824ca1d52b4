/*
 * Runs backUp on a bare attempt with a verifyCopy that the case supplies. A whole copy gives a
 * backup without a warning, one with gaps gives both, and a failed one gives a warning and a note
 * but no backup.
 */
import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { diskIsFull } from '../../../shared/errors/index.ts';
import type { Attempt } from './attempt.ts';
import { backUp, type WebsiteBackup } from './backup.ts';

const outcomeOf = (verifyCopy: () => Promise<WebsiteBackup>) => {
  // This signal never fires, so a failed copy ends in a result; after an abort backUp would throw
  // instead.
  const { signal } = new AbortController();
  const task = { site_id: 'bakery', attempt: 'first' };
  const stage = async () => {};
  return backUp({ options: { verifyCopy }, task, signal, stage } as unknown as Attempt);
};

test('people read where the backup of an Action lies, and its agent what it lacks', async () => {
  const folder = '/Users/robin/backup-1';
  const backup = { at: '2026-01-01T00:00:00Z', folder };
  const whole = await outcomeOf(async () => ({ ...backup, missing: [], gaps: [] }));
  expect(whole.backup).toEqual(backup);
  expect(whole.warning).toBeUndefined();
  expect(whole.note).toContain(`${hostname()}. Its folder is \`${folder}\`.`);

  const missing = [{ path: 'media', place: '/mnt/media' }];
  const { warning, note } = await outcomeOf(async () => ({
    ...backup,
    missing,
    gaps: ['It lacks a function.'],
  }));
  // The links come first and the gaps follow after a space, and the note ends with the same text.
  expect(warning).toContain('media → /mnt/media. It lacks a function.');
  expect(note).toContain(warning);

  const noSpace = new Error('ENOSPC: no space left on device, write');
  const failed = await outcomeOf(() => Promise.reject(noSpace));
  expect(failed).toEqual({
    warning: diskIsFull,
    note: `No backup of the website was made before this work. ${diskIsFull}`,
  });
});
