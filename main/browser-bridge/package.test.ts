/*
 * Tests the path of an extension package from download to replacement, with real folders and a
 * local HTTP server. Each test gets a fresh root folder and a download count of zero. releaseOf
 * builds a zip, puts it in the shared variable that the server answers with, and returns the
 * matching release, so a test that wants a bad download changes that variable afterwards. prepared
 * writes a package straight to disk, as the starting point for the update tests.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type Zippable, zipSync } from 'fflate';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { hashOf } from '../../shared/hash.ts';
import { extensionIdOf } from './extension-id.ts';
import { prepareExtension, unpackExtension } from './prepare.ts';
import type { Extension } from './release.ts';
import { updatePreparedExtensions } from './update.ts';

type Release = Extension['release'];

/**
 * The packages share this key, so they have the same extension ID and differ only in version,
 * permissions or content.
 */
const KEY = Buffer.from('a public key').toString('base64');
const CHANGED = 'The extension files changed. Remove it from Chrome before preparing a fresh copy.';
const { signal } = new AbortController();

let root: string;
let extensions: string;
/** What the service hands out, and how often it was asked. */
let served: Buffer;
let downloads = 0;
const server = createServer((_request, response) => {
  downloads++;
  response.end(served);
});
// Port 0 lets the system pick a free port, which releaseOf reads from the server's address; the
// server must therefore listen before a release is built.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => void server.close());
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'extension-'));
  extensions = join(root, 'extensions');
  downloads = 0;
});

const digests = (files: Record<string, string>) =>
  Object.fromEntries(Object.entries(files).map(([name, content]) => [name, hashOf(content)]));

/** The files of a whole package. */
function packageOf(version: string, manifest: object = {}): Record<string, string> {
  const files = {
    'manifest.json': JSON.stringify({ version, key: KEY, permissions: ['storage'], ...manifest }),
    'icons/16.png': `icon of ${version}`,
  };
  // The integrity file lists the other two files and not itself, which is the form
  // inspectPreparedPreview expects.
  return {
    ...files,
    'build-integrity.json': JSON.stringify({ sha256: digests(files), version }),
  };
}

/** A release of these files, served as an archive that may hold something else. */
function releaseOf(version: string, files = packageOf(version), entries: Zippable = {}): Release {
  const content = Object.entries(files).map(([name, text]) => [name, Buffer.from(text)]);
  // The extra entries go into the archive but not into the release's file list, and one with the
  // same name replaces the listed content. The archive's own digest still matches, so the checks
  // on single entries are reached.
  served = Buffer.from(zipSync({ ...Object.fromEntries(content), ...entries }));
  return {
    channel: 'unpacked-preview',
    version,
    extensionId: extensionIdOf(KEY),
    path: '/',
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    sha256: hashOf(served),
    bytes: served.length,
    files: digests(files),
  };
}

/** Places a package as an earlier app has left it. */
function prepared(version: string, manifest?: object): string {
  // The folder name has the shape that prepareExtension gives, version and twelve characters, but
  // zeros stand where the archive's digest would begin.
  const folder = join(extensions, `${version}-${'0'.repeat(12)}`);
  for (const [name, content] of Object.entries(packageOf(version, manifest))) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return folder;
}
const versionIn = (folder: string) =>
  JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8')).version;

test('a release is downloaded once, and a changed folder is refused and not repaired', async () => {
  const release = releaseOf('0.1.11');
  const folder = await prepareExtension(root, release, signal);
  expect([versionIn(folder), readdirSync(extensions)]).toEqual([
    '0.1.11',
    [`0.1.11-${release.sha256.slice(0, 12)}`],
  ]);
  // Each round makes one change, expects its message and takes the change back, so the next round
  // starts from an intact folder.
  for (const [sentence, change, undo] of [
    [
      CHANGED,
      () => appendFileSync(join(folder, 'icons/16.png'), '!'),
      () => writeFileSync(join(folder, 'icons/16.png'), 'icon of 0.1.11'),
    ],
    [
      CHANGED,
      () => writeFileSync(join(folder, 'more.js'), ''),
      () => rmSync(join(folder, 'more.js')),
    ],
    [
      'Extension links are not allowed',
      () => symlinkSync('/etc', join(folder, 'etc')),
      () => rmSync(join(folder, 'etc')),
    ],
  ] as const) {
    change();
    await expect(prepareExtension(root, release, signal)).rejects.toThrow(sentence);
    undo();
  }
  // After the last undo the folder passes again, and the count of one shows that neither the
  // refusals nor this call downloaded anything.
  await prepareExtension(root, release, signal);
  expect(downloads).toBe(1);
});

test('only the archive of the release is unpacked', async () => {
  const release = releaseOf('0.1.11');
  // One byte more than the release states trips the limit while the download is still being read.
  served = Buffer.concat([served, Buffer.from('!')]);
  await expect(prepareExtension(root, release, signal)).rejects.toThrow('too large');
  // Dropping one byte brings the length back to the stated size, so the limit passes and only the
  // digest of the zeroed content gives it away.
  served = served.fill(0).subarray(1);
  await expect(prepareExtension(root, release, signal)).rejects.toThrow('did not match');
  await expect(
    prepareExtension(root, { ...release, url: 'http://127.0.0.1:1/' }, signal),
  ).rejects.toThrow('The Brightfen extension download is unavailable');
  // The parent folder was created, but these failures come before a temporary folder is made, so
  // it stays empty.
  expect(readdirSync(extensions)).toEqual([]);
});

/**
 * Marks a zip entry as a symbolic link: os 3 means Unix, and the upper 16 bits of the attributes
 * hold the Unix mode, where 0o120000 is the link type. The shift gives a negative number, which
 * >>> 0 turns back into an unsigned one.
 */
const link = { os: 3, attrs: (0o120777 << 16) >>> 0 };
// The second column adds files to both release and archive, the third changes the archive alone.
// The size case is 524,289 bytes, one more than 512 * 1024. In the last row both texts have three
// bytes, so only the digest differs.
test.each<[string, Record<string, string>, Zippable]>([
  ['Unexpected extension archive entries', {}, { 'more.js': new Uint8Array() }],
  ['Unexpected extension archive entries', {}, { 'icons/': new Uint8Array() }],
  ['Unsafe extension path', { 'Popup.js': '' }, {}],
  ['Unsafe extension path', { '../popup.js': '' }, {}],
  [
    'Invalid extension archive entry',
    { 'popup.js': '/etc' },
    { 'popup.js': [Buffer.from('/etc'), link] },
  ],
  ['Invalid extension archive entry', { 'popup.js': 'x'.repeat(524_289) }, {}],
  ['Extension file verification failed', { 'popup.js': 'one' }, { 'popup.js': Buffer.from('two') }],
])('%s: another archive is refused', async (sentence, more, entries) => {
  const release = releaseOf('0.1.11', { ...packageOf('0.1.11'), ...more }, entries);
  const destination = join(root, 'unpacked');
  await expect(unpackExtension(served, destination, release)).rejects.toThrow(sentence);
  // The destination is absent and the temporary folder beside it has been removed as well.
  expect(readdirSync(root)).toEqual([]);
});

test('an older package is replaced where Chrome loads it, unless the new one asks for more or somebody changed it', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const release = releaseOf('0.1.11');
  const older = prepared('0.1.8');
  const humbler = prepared('0.1.7', { permissions: [] });
  const edited = prepared('0.1.6');
  writeFileSync(join(edited, 'icons/16.png'), 'my own');
  const newer = prepared('0.2.0');
  await updatePreparedExtensions(root, release, signal);
  expect([older, humbler, edited, newer].map(versionIn)).toEqual([
    '0.1.11',
    '0.1.7',
    '0.1.6',
    '0.2.0',
  ]);
  expect(warned).toHaveBeenCalledOnce();
  const backups = join(root, 'extension-backups');
  // Exactly one backup is expected, holding the 0.1.8 package that was replaced.
  const [previous = '', ...others] = readdirSync(backups);
  expect([versionIn(join(backups, previous)), others]).toEqual(['0.1.8', []]);
});

// Builds by hand the state between the two moves of a replacement: a note naming the target, an
// unfinished new folder, and the old package moved aside, so that nothing lies at the target.
test('a replacement that was interrupted leaves a whole package', async () => {
  const release = releaseOf('0.1.11');
  const target = prepared('0.1.8');
  const own = join(root, 'extension-backups', 'a'.repeat(36));
  mkdirSync(dirname(own));
  writeFileSync(`${own}.json`, JSON.stringify({ target: `0.1.8-${'0'.repeat(12)}` }));
  mkdirSync(`${own}-new`);
  renameSync(target, `${own}-previous`);
  // The next start may be without a network.
  served = Buffer.alloc(0);
  // The empty download makes the update fail, yet the old package is back in its place and the
  // note and new folder are gone: the recovery does not depend on a successful download.
  await expect(updatePreparedExtensions(root, release, signal)).rejects.toThrow('did not match');
  expect([versionIn(target), existsSync(`${own}.json`), existsSync(`${own}-new`)]).toEqual([
    '0.1.8',
    false,
    false,
  ]);
});
