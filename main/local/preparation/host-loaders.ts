/*
 * Keeps the loaders of the former host out of the local website by moving them to a folder of
 * their own, and later refuses to go on if one is back. Only a file that still matches the
 * backup's receipt is moved, so changes made since are never put aside unseen.
 */
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';
import { HOST_LOADERS } from '../../copies/contained-php/index.ts';
import type { CopyEntry } from '../../copies/jobs/index.ts';
import { LocalPreparationError } from '../app/index.ts';
import { isUnchanged } from './plain-file.ts';

/** Moves the copied ones out of the website. */
export async function setLoadersAside(
  target: string,
  disabled: string,
  files: readonly CopyEntry[],
  signal: AbortSignal,
): Promise<void> {
  for (const name of HOST_LOADERS) {
    const loader = join(target, 'wp-content', name);
    const aside = join(disabled, name);
    const copied = files.find(({ path }) => path === `website/wp-content/${name}`);
    // Undefined for a loader that the receipt doesn't list, which the check below treats like a
    // changed one.
    const isCopied = (path: string) => copied && isUnchanged(path, copied.sha256, signal);
    if (await standingAt(loader)) {
      if (!(await isCopied(loader)) || (await standingAt(aside)))
        throw new LocalPreparationError(
          'A host-specific WordPress loader contains changes. Reconcile it before local configuration.',
        );
      // After this a repeated call finds the loader gone and checks the one aside instead, so a
      // finished move passes again.
      await rename(loader, aside);
    } else if (copied && !(await isCopied(aside)))
      throw new LocalPreparationError('A preserved host-specific WordPress loader changed.');
  }
}

/** Fails when one has come since. */
export async function refuseLoaders(target: string): Promise<void> {
  for (const name of HOST_LOADERS)
    if (await standingAt(join(target, 'wp-content', name)))
      throw new LocalPreparationError(
        'A host-specific loader was added to the Local copy. Review it before restarting WordPress.',
      );
}
