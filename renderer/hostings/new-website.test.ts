import { expect, test } from 'vitest';
import type { Hosting, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { websiteSource } from './new-website.ts';

const data = { sites: [], hosting_servers: [], site_environments: [] } as unknown;
const sitegroundInventory = { websites: ['shop.example'], observedAt: 'now' };

test.each([
  ['nothing but the key is prepared', {}, 'by-hand'],
  ['a guided run has listed its websites and stopped', { sitegroundInventory }, 'found'],
  [
    'the person has gone on by hand after that',
    { sitegroundInventory, ssh: { pendingFingerprint: 'SHA256:a' } },
    'by-hand',
  ],
])('a SiteGround website is added where %s', (_case, connection, kind) => {
  const hosting = { id: 'h', provider: 'siteground', connection } as unknown as Hosting;
  expect(websiteSource(hosting, data as WorkspaceSnapshot).kind).toBe(kind);
});
