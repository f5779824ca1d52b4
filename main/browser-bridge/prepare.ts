/*
 * Provides the folder with the release that the app carries, downloading it when it is absent. The
 * archive is held in memory and checked as a whole, then unpacked entry by entry into a temporary
 * folder, which is verified on disk and moved into place by a rename. An existing folder goes
 * through the same verification but is never written to.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hashOf } from '../../shared/hash.ts';
import { standingAt } from '../base/files/index.ts';
import { withTimeLimit } from '../base/time-limit/index.ts';
import { isSafeName, verifyExtensionFolder } from './package-folder.ts';
import type { Extension } from './release.ts';
import { zipEntries } from './zip.ts';

type Release = Extension['release'];

const DOWNLOAD_LIMIT = 30_000;
const LARGEST_FILE = 512 * 1024;

/**
 * The folder with the release that the app carries, for the person to load into Chrome. It is downloaded
 * when it is missing. A folder that was changed is refused and not repaired: Chrome may be using it.
 */
export async function prepareExtension(
  bridgeFolder: string,
  release: Release,
  signal: AbortSignal,
): Promise<string> {
  const extensions = join(bridgeFolder, 'extensions');
  await mkdir(extensions, { recursive: true, mode: 0o700 });
  // The version and the first twelve characters of the archive's digest form the name, so two
  // builds of one version get separate folders.
  const destination = join(extensions, `${release.version}-${release.sha256.slice(0, 12)}`);
  signal.throwIfAborted();
  if (await standingAt(destination)) {
    await verifyExtensionFolder(destination, release);
  } else {
    const archive = await download(release, signal);
    signal.throwIfAborted();
    await unpackExtension(archive, destination, release);
  }
  signal.throwIfAborted();
  return destination;
}

const download = ({ url, bytes }: Release, caller: AbortSignal) =>
  withTimeLimit(DOWNLOAD_LIMIT, caller, async (signal) => {
    // A redirect counts as a failure, and any failed request becomes undefined, so that the
    // caller's own abort can be told apart on the next line.
    const response = await fetch(url, { redirect: 'error', signal }).catch(() => undefined);
    caller.throwIfAborted();
    if (!response?.ok || !response.body)
      throw new Error('The Brightfen extension download is unavailable');
    const chunks: Uint8Array[] = [];
    let received = 0;
    for await (const chunk of response.body) {
      received += chunk.length;
      // Stops as soon as the stated size is exceeded, so no more than that is kept. A download
      // that is too short passes here and fails the length check in unpackExtension.
      if (received > bytes) throw new Error('The extension download is too large');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  });

/** Unpacks exactly this release; the destination is there with all of it, or not at all. */
export async function unpackExtension(
  archive: Buffer,
  destination: string,
  release: Release,
): Promise<void> {
  if (archive.length !== release.bytes || hashOf(archive) !== release.sha256)
    throw new Error('The extension download did not match this Brightfen release');
  // The temporary folder lies beside the destination, so the final rename stays on one file system
  // and moves the folder in one step.
  const temporary = await mkdtemp(join(dirname(destination), '.prepare-'));
  try {
    const unpacked = join(temporary, 'extension');
    await mkdir(unpacked, { mode: 0o700 });
    const entries = zipEntries(archive);
    // The lists must agree name for name, so a missing, extra or repeated entry is refused, as is
    // an entry for a folder.
    if (
      String(entries.map(({ name }) => name).sort()) !== String(Object.keys(release.files).sort())
    )
      throw new Error('Unexpected extension archive entries');
    for (const { name, isFile, size, read } of entries) {
      if (!isSafeName(name)) throw new Error('Unsafe extension path');
      if (!isFile || size > LARGEST_FILE) throw new Error('Invalid extension archive entry');
      const content = readEntry(read);
      // The size so far was only what the archive claims; now the real length and the digest must
      // fit.
      if (content.length !== size || hashOf(content) !== release.files[name])
        throw new Error('Extension file verification failed');
      const file = join(unpacked, name);
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await writeFile(file, content, { flag: 'wx', mode: 0o600 });
    }
    // Reads everything back from disk and checks the manifest's identity before the folder becomes
    // visible under its final name.
    await verifyExtensionFolder(unpacked, release);
    await rename(unpacked, destination);
  } finally {
    // Runs after success too, when the unpacked folder has already moved out.
    await rm(temporary, { recursive: true, force: true });
  }
}

function readEntry(read: (limit: number) => Buffer): Buffer {
  try {
    return read(LARGEST_FILE);
  } catch {
    throw new Error('Extension file is too large');
  }
}
