import { expect, test } from 'vitest';
import type { HostingConnection } from '../../../../shared/cloud/index.ts';
import { runConnector } from '../test-run.ts';
import { siteGroundConnector } from './index.ts';

const inventory = (...websites: string[]): HostingConnection => ({
  sitegroundInventory: { websites, observedAt: '2026-01-01T00:00:00Z' },
});

test.each<[string, HostingConnection, string]>([
  ['a hosting that was set up by hand', {}, 'complete'],
  ['an account that lists it without www', inventory('willowpost.example'), 'complete'],
  ['an account that it has left', inventory('quayside.example'), 'failed'],
])('the check of a website of %s', async (_, connection, status) => {
  const run = runConnector(siteGroundConnector({} as never), {
    provider: 'siteground',
    connection,
    urls: ['https://www.willowpost.example'],
    input: { targetDomain: 'www.willowpost.example' },
    browser: () => undefined,
    cloud: () => ({ ok: true }),
  });
  await run.ended;
  expect(run.told.at(-1)).toMatchObject({ status });
});
