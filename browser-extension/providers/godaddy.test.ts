import { expect, test } from 'vitest';
import type { ProviderTab } from '../provider-tab.ts';
import { goDaddy } from './godaddy.ts';

/** cPanel knows each website by the name without "www.". */
const cpanel = {
  host: async () => 'p1.secureserver.net',
  act: async (_name: string, _pages: string, path: string) => {
    const domain = new URL(path, 'https://cpanel').searchParams.get('domain');
    const isKnown = domain === 'willowpost.example';
    return { data: isKnown ? { domain, user: 'willow', documentroot: '/home/willow' } : null };
  },
} as unknown as ProviderTab;

test.each(['willowpost.example', 'www.willowpost.example'])('%s is found', async (target) => {
  expect(await goDaddy.operations['cpanel-inspect']?.(cpanel, { target })).toMatchObject({
    sitePath: '/home/willow',
  });
});
