/*
 * Checks which sites of a Local inventory are offered as copies of one website, and for what
 * reason. The folders and marker files are real, since discovery resolves paths and reads markers
 * on disk, while the inventory itself is handed over by a provider function. The website sought is
 * the same throughout; only the inventory, or the error in its place, and the bound source path
 * vary.
 */
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { LocalProvider } from '../app/index.ts';
import { discoverLocalSites } from './discovery.ts';

const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
const COPY = 'harbor-bakery-example-trellane-0123456789ab';
const discover = (provider: LocalProvider, boundSourcePath?: string) =>
  discoverLocalSites(
    home,
    { id: 'w1', url: 'https://www.harbor-bakery.example/', boundSourcePath },
    provider,
    undefined,
  );

/**
 * The address comes from the last part of the path: Local Sites/florist gets florist.local. What
 * is in more is spread last, so a case can spoil a single field and leave the rest fitting.
 */
function site(path: string, marker?: string, more: object = {}) {
  const folder = join(home, path);
  mkdirSync(folder, { recursive: true });
  if (marker) writeFileSync(join(folder, 'brightfen-site.json'), marker);
  const domain = `${path.split('/').at(-1)?.toLowerCase()}.local`;
  const url = `http://${domain}`;
  return { id: path, name: 'Site', domain, path: `~/${path}`, url, status: 'halted', ...more };
}

test('sites are listed by the best reason that they have', async () => {
  const mine = JSON.stringify({ websiteId: 'w1' });
  const sites = [
    site(`Local Sites/${COPY}`, mine),
    site('Local Sites/theme-home'),
    site(`Local Sites/${COPY.slice(0, -2)}cd`),
    site(`Moved/${COPY}`, undefined, { name: COPY }),
    site('Local Sites/harbor-bakery', undefined, { url: 'http://HARBOR-bakery.local/' }),
    // Another website's, one that can't be told, one that has nothing to do with it, and addresses that aren't its own.
    site('Other/harbor-bakery', JSON.stringify({ websiteId: 'w2' })),
    site('Broken/harbor-bakery', '{'),
    site('Local Sites/florist'),
    site('Elsewhere/harbor-bakery', undefined, { url: 'http://florist.local/' }),
    site('Relative/harbor-bakery', undefined, { path: 'Relative/harbor-bakery' }),
    site('Gone/harbor-bakery', undefined, { path: '~/nowhere' }),
  ];
  // The source lies deep inside theme-home, whose own name says nothing of the bakery, so only the
  // path can match it.
  const found = await discover(
    async () => ({ data: { sites } }),
    join(home, 'Local Sites/theme-home/app/public/wp-content/themes/bakery'),
  );
  // The order is that of the inventory, as discovery doesn't sort. The moved copy has the right
  // folder name but lies outside Local Sites, so it counts by name only.
  expect(found.candidates.map(({ id, match }) => [id, match])).toEqual([
    [`Local Sites/${COPY}`, 'marker'],
    ['Local Sites/theme-home', 'source'],
    [`Local Sites/${COPY.slice(0, -2)}cd`, 'trellane'],
    [`Moved/${COPY}`, 'name'],
    ['Local Sites/harbor-bakery', 'name'],
  ]);
  expect(found.note).toMatch(/^A trellane match is a copy/);
  // The address comes back as URL writes it, with a lower-case host and a final slash.
  expect(found.candidates.at(-1)?.url).toBe('http://harbor-bakery.local/');
});

test.each([
  ['not-running', Object.assign(new Error('missing'), { code: 'ENOENT' })],
  ['failed', new Error('Local API unavailable')],
])('without an inventory it is %s', async (state, error) => {
  // The provider's error becomes an answer, so discover resolves here and doesn't reject.
  expect(await discover(() => Promise.reject(error))).toMatchObject({ state, candidates: [] });
});
