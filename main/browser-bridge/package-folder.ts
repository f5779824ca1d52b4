/*
 * Decides whether an unpacked extension folder may be used, going by the digests of its files.
 * Both checks walk the folder with the same helper, which hashes regular files and throws on
 * links. One check compares the result with the list that the app carries, the other with an
 * integrity file inside the folder itself. The manifest is parsed only once the digests agree, and
 * its key and version must then fit too.
 */
import { lstat, readdir, readFile } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { join, relative, sep } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../shared/hash.ts';
import { parsedJson } from '../../shared/parsed.ts';
import { extensionIdOf } from './extension-id.ts';
import type { Extension } from './release.ts';

const INTEGRITY = 'build-integrity.json';

/** What Chrome reads of a package, as far as it decides here. */
const manifestFile = z.looseObject({
  version: z.string(),
  key: z.string(),
  permissions: z.array(z.string()).optional(),
  host_permissions: z.array(z.string()).optional(),
  optional_permissions: z.array(z.string()).optional(),
  optional_host_permissions: z.array(z.string()).optional(),
  externally_connectable: z.unknown().optional(),
});
export type ExtensionManifest = z.output<typeof manifestFile>;

const integrityFile = z.object({
  version: z.string(),
  sha256: z.record(z.string(), z.string().regex(/^[0-9a-f]{64}$/)),
});

/** Whether a name from an archive can only lead to a place inside the package. */
export const isSafeName = (name: string) =>
  /^[a-z0-9./-]+$/.test(name) && !name.startsWith('/') && !name.split('/').includes('..');

/** Passes only a folder that holds exactly the release that the app carries. */
export async function verifyExtensionFolder(
  folder: string,
  release: Extension['release'],
): Promise<void> {
  // lstat does not follow links, so a link that points to a folder is refused here as well.
  if (!(await lstat(folder)).isDirectory()) throw new Error('Invalid extension folder');
  const digests = await digestsIn(folder, {
    link: 'Extension links are not allowed',
    other: 'Invalid extension file',
  });
  if (!sameDigests(digests, release.files))
    throw new Error(
      'The extension files changed. Remove it from Chrome before preparing a fresh copy.',
    );
  // The extension ID is derived from the manifest's key, so a package signed for another key fails
  // even when its version fits.
  const { key, version } = await readManifest(folder);
  if (extensionIdOf(key) !== release.extensionId || version !== release.version)
    throw new Error('The extension identity is incompatible with this app');
}

/** Reads a package that an earlier app has prepared, if nobody has changed it since. */
export async function inspectPreparedPreview(
  folder: string,
  previewId: string,
): Promise<ExtensionManifest> {
  const standing = await lstat(folder);
  if (!standing.isDirectory() || standing.uid !== userInfo().uid)
    throw new Error('Unmanaged browser package');
  // The integrity file cannot list its own digest, so it is set apart before the rest is compared
  // with what it lists.
  const { [INTEGRITY]: own, ...digests } = await digestsIn(folder, {
    link: 'Browser package contains links',
    other: 'Invalid browser package file',
  });
  // A missing integrity file leaves this undefined, and so does one that does not fit the schema;
  // both end in the error below.
  const integrity = own && integrityFile.safeParse(await readJson(join(folder, INTEGRITY))).data;
  // Names are compared before contents, so an added or missing file gets a different message from
  // an edited one.
  if (!integrity || !sameNames(digests, integrity.sha256))
    throw new Error('Browser package has unexpected files');
  if (!Object.keys(digests).every(isSafeName) || !sameDigests(digests, integrity.sha256))
    throw new Error('Browser package has changed');
  const manifest = await readManifest(folder).catch(() => {
    throw new Error('Not a preview package');
  });
  if (extensionIdOf(manifest.key) !== previewId || manifest.version !== integrity.version)
    throw new Error('Browser package identity mismatch');
  return manifest;
}

const readManifest = async (folder: string) =>
  manifestFile.parse(await readJson(join(folder, 'manifest.json')));

const readJson = async (file: string) => parsedJson(await readFile(file, 'utf8'));

/** The digest of every file below the folder. A link could lead out of it, so none is followed. */
async function digestsIn(folder: string, faults: { link: string; other: string }) {
  const digests: Record<string, string> = {};
  // The listing is recursive, so folders appear as entries of their own and are skipped; an empty
  // folder therefore leaves no trace in the digests.
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isSymbolicLink()) throw new Error(faults.link);
    if (entry.isDirectory()) continue;
    if (!entry.isFile()) throw new Error(faults.other);
    const file = join(entry.parentPath, entry.name);
    // Keys use forward slashes on every system, as in "icons/16.png", to match the names in the
    // release and in the archive.
    digests[relative(folder, file).split(sep).join('/')] = hashOf(await readFile(file));
  }
  return digests;
}

type Digests = Readonly<Record<string, string>>;

/**
 * Both name lists are sorted first, so the order in which the files were read does not matter.
 */
const sameNames = (one: Digests, other: Digests) =>
  String(Object.keys(one).sort()) === String(Object.keys(other).sort());
const sameDigests = (one: Digests, other: Digests) =>
  sameNames(one, other) && Object.keys(one).every((name) => one[name] === other[name]);
