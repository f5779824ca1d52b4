/*
 * Checks that the extension's manifest in the repository fits what the app expects of it, and that
 * only an exact store page is accepted as an install address. The first test ties the manifest's
 * key to the released ID and its addresses to the production origin.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { release } from '../../shared/extension-release.ts';
import { PRODUCTION_ORIGIN } from '../../shared/product.ts';
import { extensionIdOf } from './extension-id.ts';
import { browserInstallUrl } from './release.ts';

test('the extension is the one that the app expects, and knows the cloud service', () => {
  const manifest = JSON.parse(
    readFileSync(new URL('../../browser-extension/manifest.json', import.meta.url), 'utf8'),
  );
  expect(extensionIdOf(manifest.key)).toBe(release.extensionId);
  expect(manifest).toMatchObject({
    homepage_url: `${PRODUCTION_ORIGIN}/browser-extension`,
    externally_connectable: { matches: [`${PRODUCTION_ORIGIN}/*`] },
    host_permissions: expect.arrayContaining([`${PRODUCTION_ORIGIN}/*`]),
  });
});

const id = 'a'.repeat(32);
const store = 'https://chromewebstore.google.com';
// A query, a fragment or a user name makes the full address differ from origin plus path, so these
// rows fail although their path is right. The empty string fails to parse.
test.each([
  [`${store}/detail/browser-bridge/${id}`, true],
  [`${store}/detail/browser-bridge/${'b'.repeat(32)}`, false],
  [`${store}/detail/browser-bridge/${id}?hl=en`, false],
  [`${store}/detail/browser-bridge/${id}#top`, false],
  [`https://name@chromewebstore.google.com/detail/browser-bridge/${id}`, false],
  [`http://chromewebstore.google.com/detail/browser-bridge/${id}`, false],
  [`https://example.com/detail/browser-bridge/${id}`, false],
  ['', false],
])('%s is the store’s page: %s', (url, isStorePage) => {
  expect(browserInstallUrl({ extensionId: id, url }, id)).toBe(isStorePage ? url : null);
});
