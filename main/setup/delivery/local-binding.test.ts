import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LocalCandidate } from '../../local/app/index.ts';
import { type LocalSelection, resolveSavedLocal, resolveSkillLocal } from './local-binding.ts';

const website = { id: 'w1', url: 'https://bakery.example' };
let home: string;
let site: string;
let source: { bound: true; path: string; repository: string };
beforeEach(async () => {
  // The resolver compares real paths, so the temporary folder is resolved first; where it is
  // reached through a symbolic link, the expected paths would otherwise differ.
  home = await realpath(await mkdtemp(join(tmpdir(), 'binding-')));
  // The MAMP marker is looked for under the home folder, so this keeps the tests out of the real
  // one.
  vi.stubEnv('HOME', home);
  site = join(home, 'Local Sites/bakery');
  const wordpress = join(site, 'app/public');
  const path = join(wordpress, 'wp-content/themes/harbor');
  await mkdir(path, { recursive: true });
  await writeFile(join(wordpress, 'wp-load.php'), '');
  source = { bound: true, path, repository: 'robin/bakery' };
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true });
});

const inLocal: LocalSelection = { provider: 'local', siteId: 'a1' };
/**
 * Reads the source at the moment of the call, so a test can change it and then call this again.
 */
const sought = (url = 'http://bakery.local/', path = site) => ({
  website,
  source,
  localWordPress: {
    discover: async () => ({
      provider: 'local' as const,
      state: 'available' as const,
      ready: false as const,
      candidates: [{ id: 'a1', path, url } as LocalCandidate],
      note: '',
    }),
  },
  signal: new AbortController().signal,
});

test('the website in Local that holds the source is found again, until anything of it is another', async () => {
  const { binding, wordpressPath } = await resolveSkillLocal(inLocal, sought());
  expect(wordpressPath).toBe(join(site, 'app/public'));
  expect((await resolveSavedLocal(binding, sought())).binding).toEqual(binding);
  await expect(resolveSavedLocal(binding, sought('http://other.local/'))).rejects.toThrow(
    'The source or provider binding changed.',
  );
  // The address is the first one again, so only the repository differs from what was saved, and
  // that alone must break the binding.
  source.repository = 'robin/other';
  await expect(resolveSavedLocal(binding, sought())).rejects.toThrow('binding changed');
});

test('a website elsewhere, or behind an address that Local’s router does not serve, is refused', async () => {
  // The folder has to exist, since resolving a missing path would fail with a file system error
  // before the expected refusal.
  await mkdir(join(home, 'elsewhere'));
  const closed = {
    discover: async () => ({
      provider: 'local' as const,
      state: 'not-running' as const,
      ready: false as const,
      candidates: [],
      note: 'Open Local and retry. No website was changed.',
    }),
  };
  const refusals = [
    [sought(undefined, join(home, 'elsewhere')), 'belong to different locations'],
    [sought('http://bakery.local:8080/'), 'unsupported router address'],
    [{ ...sought(), source: { ...source, path: home } }, 'Find and bind the source'],
    [{ ...sought(), localWordPress: closed }, 'Open Local and retry.'],
  ] as const;
  for (const [given, error] of refusals)
    await expect(resolveSkillLocal(inLocal, given)).rejects.toThrow(error);
});

test('a website of MAMP counts by its marker, which names this website and a loopback address', async () => {
  const folder = join(home, 'Brightfen/local/bakery');
  await mkdir(folder, { recursive: true });
  const url = 'http://localhost:8888/bakery';
  // Writes a marker that is right except for the fields given, over the one before it, and then
  // resolves the same selection.
  const choose = async (marker: object) => {
    const wordpressPath = join(site, 'app/public');
    const whole = { websiteId: 'w1', provider: 'mamp', wordpressPath, localUrl: url, ...marker };
    await writeFile(join(folder, 'brightfen-site.json'), JSON.stringify(whole));
    return resolveSkillLocal({ provider: 'mamp', siteId: 'bakery', url }, sought());
  };
  expect((await choose({})).binding).toMatchObject({ provider: 'mamp', siteId: 'bakery', url });
  // One wrong field each. The folder that is gone cannot be resolved, which counts as a mismatch
  // and not as an error of its own.
  const wrongs = [
    { websiteId: 'w2' },
    { wordpressPath: home },
    { wordpressPath: join(home, 'gone') },
    { localUrl: `${url}2` },
  ];
  for (const wrong of wrongs)
    await expect(choose(wrong)).rejects.toThrow('The MAMP marker does not match');
  // No marker was written for this id, and a missing file gets the same refusal as a wrong one.
  const unmarked = { provider: 'mamp', siteId: 'unmarked', url } as const;
  await expect(resolveSkillLocal(unmarked, sought())).rejects.toThrow('The MAMP marker does not');
});
