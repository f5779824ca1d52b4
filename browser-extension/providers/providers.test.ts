import { expect, test, vi } from 'vitest';
import manifest from '../manifest.json' with { type: 'json' };

test('the browser lets the extension into every page that a provider names', async () => {
  vi.stubGlobal('chrome', { runtime: { getManifest: () => manifest } });
  const { providers } = await import('./index.ts');
  const hostOf = (pattern: string) => pattern.split('/')[2]?.replace(/:\d+$/, '');
  const allowed = manifest.host_permissions.map(hostOf);
  const pages = Object.values(providers).flatMap((provider) => [
    ...(provider?.pages ?? []),
    ...(provider?.signIn ?? []),
  ]);
  expect(pages.map(hostOf).filter((host) => !allowed.includes(host))).toEqual([]);
  vi.unstubAllGlobals();
});
