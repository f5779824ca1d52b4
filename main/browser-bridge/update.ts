import { randomUUID } from 'node:crypto';
import { cp, lstat, mkdir, readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isObject, parsedJson } from '../../shared/parsed.ts';
import { atomicFile, standingAt } from '../base/files/index.ts';
import {
  type ExtensionManifest,
  inspectPreparedPreview,
  verifyExtensionFolder,
} from './package-folder.ts';
import { prepareExtension } from './prepare.ts';
import type { Extension } from './release.ts';

type Release = Extension['release'];

/** A version and the beginning of its archive's digest. */
const PREPARED = /^\d+\.\d+\.\d+-[0-9a-f]{12}$/;
const JOURNAL = /^([0-9a-f-]{36})\.json$/i;

/**
 * Brings every package that was prepared for loading by hand to the release that the app carries, in its own
 * folder: Chrome goes on loading it from there. What somebody has changed stays as it is.
 */
export async function updatePreparedExtensions(
  bridgeFolder: string,
  release: Release,
  signal: AbortSignal,
): Promise<void> {
  const extensions = join(bridgeFolder, 'extensions');
  const backups = join(bridgeFolder, 'extension-backups');
  const standing = await standingAt(extensions);
  if (!standing) return;
  if (!standing.isDirectory()) throw new Error('Unsafe browser extension directory');
  await recoverPreparedUpdates(extensions, backups, release.extensionId);
  const prepared = (await readdir(extensions)).filter((name) => PREPARED.test(name));
  if (!prepared.length) return;
  const source = await prepareExtension(bridgeFolder, release, signal);
  for (const name of prepared) {
    const target = join(extensions, name);
    if (target === source) continue;
    try {
      await replacePreparedPreview(source, target, backups, release, signal);
    } catch {
      signal.throwIfAborted();
      console.warn('An edited or unavailable Browser Bridge preview was preserved.');
    }
  }
}

/** Puts the release into an older package's folder. Answers whether it did: only a newer one that asks for nothing more. */
async function replacePreparedPreview(
  source: string,
  target: string,
  backups: string,
  release: Release,
  signal: AbortSignal,
): Promise<boolean> {
  await verifyExtensionFolder(source, release);
  const next = await inspectPreparedPreview(source, release.extensionId);
  const current = await inspectPreparedPreview(target, release.extensionId);
  if (!newer(next.version, current.version) || permissions(next) !== permissions(current))
    return false;
  signal.throwIfAborted();
  await mkdir(backups, { recursive: true, mode: 0o700 });
  if (!(await lstat(backups)).isDirectory()) throw new Error('Unsafe browser backup path');

  const own = join(backups, randomUUID());
  const [staged, previous, journal] = [`${own}-new`, `${own}-previous`, `${own}.json`];
  try {
    await cp(source, staged, { recursive: true, errorOnExist: true, force: false });
    await verifyExtensionFolder(staged, release);
    if (!isDeepStrictEqual(await inspectPreparedPreview(target, release.extensionId), current))
      throw new Error('Browser package changed during update');
    signal.throwIfAborted();
    // An app that ends between the two renames finds here, at its next start, what it must put back.
    await atomicFile(journal, JSON.stringify({ target: basename(target) }));
    await rename(target, previous);
    try {
      await rename(staged, target);
    } catch (error) {
      await rename(previous, target);
      await rm(journal);
      throw error;
    }
    await rm(journal);
    return true;
  } finally {
    await rm(staged, { recursive: true, force: true });
  }
}

/** Puts back the packages whose replacement was interrupted. */
async function recoverPreparedUpdates(extensions: string, backups: string, previewId: string) {
  const standing = await standingAt(backups);
  if (!standing) return;
  if (!standing.isDirectory()) throw new Error('Unsafe browser backup path');
  for (const entry of await readdir(backups, { withFileTypes: true })) {
    const [, id] = JOURNAL.exec(entry.name) ?? [];
    if (!id) continue;
    if (!entry.isFile()) throw new Error('Invalid browser update journal');
    const journal = join(backups, entry.name);
    const content = parsedJson(await readFile(journal, 'utf8'));
    const name = isObject(content) ? content.target : undefined;
    if (typeof name !== 'string' || !PREPARED.test(name))
      throw new Error('Invalid browser update destination');
    const target = join(extensions, name);
    if (!(await standingAt(target))) {
      const previous = join(backups, `${id}-previous`);
      await inspectPreparedPreview(previous, previewId);
      await rename(previous, target);
    }
    await rm(join(backups, `${id}-new`), { recursive: true, force: true });
    await rm(journal);
  }
}

function newer(next: string, current: string): boolean {
  if (!/^\d+\.\d+\.\d+$/.test(current)) return false;
  const [from, to] = [current, next].map((version) => version.split('.').map(Number));
  const first = to?.findIndex((part, index) => part !== from?.[index]) ?? -1;
  return first >= 0 && Number(to?.[first]) > Number(from?.[first]);
}

/** Everything that Chrome asks the person about, or that lets others talk to the extension. */
function permissions(manifest: ExtensionManifest): string {
  const sorted = (list: string[] = []) => [...list].sort();
  return JSON.stringify({
    permissions: sorted(manifest.permissions),
    hosts: sorted(manifest.host_permissions),
    optional: sorted(manifest.optional_permissions),
    optionalHosts: sorted(manifest.optional_host_permissions),
    external: manifest.externally_connectable ?? null,
  });
}
