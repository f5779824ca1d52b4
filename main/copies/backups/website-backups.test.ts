import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { WebsiteBackups, type WebsiteBackupsOptions } from './website-backups.ts';

test('an Action leads back by a backup of its own website alone, whatever another computer has named', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'));
  const deviceId = 'this computer';
  const jobs = { ended: async () => [{ scope: { siteId: 'bakery' }, backupDirectory: folder }] };
  const backups = new WebsiteBackups({ deviceId, jobs } as unknown as WebsiteBackupsOptions);
  expect(await backups.wayBack({ siteId: 'bakery', folder, deviceId })).toBe('here');
  expect(await backups.wayBack({ siteId: 'dentist', folder, deviceId })).toBe('gone');
});
