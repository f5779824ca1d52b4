import { randomUUID } from 'node:crypto';
import { link, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { standingAt } from '../../base/files/index.ts';
import { type CopyEntry, writeAndHash } from '../../copies/jobs/index.ts';
import { boundedJson, LocalPreparationError } from '../app/index.ts';
import { newFile } from './new-file.ts';
import { contentOf, openPlain } from './plain-file.ts';
import { ownFolder } from './step.ts';

export interface Destination {
  target: string;
  /** Names the one file that is being copied, so that a crash leaves nothing unknown behind. */
  pending: string;
}

const pendingFile = z.strictObject({ path: z.string(), temporary: z.uuid() });

export const placeOf = ({ target }: Destination, path: string) =>
  join(target, path.replace(/^website\//, ''));

/** Not longer than the file's own name may be. */
const besides = (place: string, temporary: string) =>
  join(dirname(place), `.trellane-${temporary}`);

/** Copies one file of the receipt. It gets its name once it is whole, and never in another file's place. */
export async function copyFile(
  destination: Destination,
  source: string,
  file: CopyEntry,
  { signal, checkpoint }: { signal: AbortSignal; checkpoint: () => Promise<void> },
): Promise<void> {
  const place = placeOf(destination, file.path);
  await ownFolder(dirname(place), 'A preparation directory is linked.');
  const temporary = randomUUID();
  const made = besides(place, temporary);
  await newFile(destination.pending, JSON.stringify({ path: file.path, temporary }));
  try {
    const from = await openPlain(join(source, file.path));
    const { sha256, bytes } = await writeAndHash(made, contentOf(from, signal)).finally(() =>
      from.close(),
    );
    if (sha256 !== file.sha256 || bytes !== file.bytes)
      throw new LocalPreparationError(
        'Copied website files changed. The backup and partial preparation are preserved.',
      );
    await checkpoint();
    await link(made, place);
  } finally {
    await rm(made, { force: true });
    await rm(destination.pending);
  }
}

/** Removes what a crash has left of a copy; a file that had its name by then keeps it. */
export async function endInterruptedCopy(destination: Destination, files: readonly CopyEntry[]) {
  const { pending } = destination;
  if (!(await standingAt(pending))) return;
  const { path, temporary } = pendingFile.parse(await boundedJson(pending, 16_384));
  if (!files.some((file) => file.path === path))
    throw new LocalPreparationError('The interrupted copy does not match this backup.');
  const place = placeOf(destination, path);
  const made = besides(place, temporary);
  const left = await standingAt(made);
  if (left) {
    if (!left.isFile())
      throw new LocalPreparationError('An interrupted copy is linked or replaced.');
    const named = await standingAt(place);
    const isNamed = left.nlink === 2 && named?.dev === left.dev && named.ino === left.ino;
    if (left.nlink !== 1 && !isNamed)
      throw new LocalPreparationError('An interrupted copy has unexpected links.');
    await rm(made);
  }
  await rm(pending);
}
