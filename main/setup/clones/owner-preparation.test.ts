import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { SiteCopyReceipt } from '../../copies/jobs/index.ts';
import { signedIn } from '../../test-session.ts';
import { createOwnerPreparation } from './index.ts';

const [org, siteId, jobId] = [randomUUID(), randomUUID(), randomUUID()];
const receipt = {
  jobId,
  scope: { sourceRevision: 'clone:x' },
  database: { sha256: 'a'.repeat(64) },
  capturedAt: '2026-01-01T00:00:00.000Z',
} as SiteCopyReceipt;

test('only a proven clone of the person’s own stands for a prepared website', async () => {
  const app = { saved: null as SiteCopyReceipt | null };
  const sent: unknown[] = [];
  const { account } = signedIn(async (path, method, body) => {
    sent.push([method, path, body]);
    return {};
  });
  const verify = createOwnerPreparation({
    session: account.session,
    clones: async () => ({ verifiedReceipt: async () => app.saved }),
    assertAvailable() {},
  });
  const { signal } = new AbortController();
  const ask = () => verify(org, siteId, 'robin', signal);
  await expect(ask()).rejects.toThrow('Finish cloning the website');
  account.confirm('kim', 'another');
  await expect(ask()).rejects.toThrow('account changed');
  expect(sent).toEqual([]);
  account.confirm('robin', 'again');
  app.saved = receipt;
  await ask();
  const proof = { jobId, sourceRevision: 'clone:x', databaseSha256: 'a'.repeat(64) };
  const body = { siteId, ...proof, capturedAt: receipt.capturedAt };
  expect(sent).toEqual([['POST', `/api/workspaces/${org}/owner-preparation`, body]]);
});
