import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { SafeToolError } from '../../base/errors/index.ts';

/** A website source download that did not complete, or grew too large. */
export class TransferFailed extends SafeToolError {}

export const incomplete = () =>
  new TransferFailed(
    'The download of this website’s files did not complete. Try again. Existing files were preserved.',
  );

const ID_BYTES = 20;
const SMALLEST_PACK = 32;
const INDEX_TABLES = 1032;
const INDEX_TRAILER = 40;
const INDEX_MAGIC = 0xff744f63;

interface PackSummary {
  count: number;
  checksum: Buffer;
}

/** Proves that a pack file is whole. */
export async function readPack(file: string, signal?: AbortSignal): Promise<PackSummary> {
  const handle = await open(file);
  try {
    const { size } = await handle.stat();
    if (size < SMALLEST_PACK) throw incomplete();
    const head = Buffer.alloc(12);
    const checksum = Buffer.alloc(ID_BYTES);
    await handle.read(head, 0, head.length, 0);
    await handle.read(checksum, 0, ID_BYTES, size - ID_BYTES);
    const sum = createHash('sha1');
    for await (const chunk of createReadStream(file, { end: size - ID_BYTES - 1 })) {
      signal?.throwIfAborted();
      sum.update(chunk as Buffer);
    }
    if (head.toString('latin1', 0, 4) !== 'PACK' || !sum.digest().equals(checksum))
      throw incomplete();
    return { count: head.readUInt32BE(8), checksum };
  } finally {
    await handle.close();
  }
}

interface PackIndex {
  /** The ids of all objects, ascending, 20 bytes each. */
  names: Buffer;
  /** Where each of them begins in the pack, 4 bytes each. */
  offsets: Buffer;
  count: number;
}

/** Proves that an index is whole and belongs to the pack. */
export function packIndex(index: Buffer, pack: PackSummary): PackIndex {
  const trailer = index.length - INDEX_TRAILER;
  if (
    trailer < INDEX_TABLES ||
    index.readUInt32BE(0) !== INDEX_MAGIC ||
    index.readUInt32BE(4) !== 2
  )
    throw incomplete();
  const count = index.readUInt32BE(INDEX_TABLES - 4);
  const sum = createHash('sha1').update(index.subarray(0, -ID_BYTES)).digest();
  if (
    count !== pack.count ||
    trailer < INDEX_TABLES + count * 28 ||
    !index.subarray(trailer, -ID_BYTES).equals(pack.checksum) ||
    !index.subarray(-ID_BYTES).equals(sum)
  )
    throw incomplete();
  const afterNames = INDEX_TABLES + count * ID_BYTES;
  return {
    names: index.subarray(INDEX_TABLES, afterNames),
    // The objects' checksums stand between the two.
    offsets: index.subarray(afterNames + count * 4, afterNames + count * 8),
    count,
  };
}

export const inIndex = (index: PackIndex, id: Buffer) => offsetIn(index, id) !== undefined;

/** Where in the pack the object lies; nothing where the pack lacks it. */
export function offsetIn({ names, offsets, count }: PackIndex, id: Buffer): number | undefined {
  let low = 0;
  let high = count - 1;
  while (low <= high) {
    const middle = Math.floor((low + high) / 2);
    const order = names.compare(id, 0, ID_BYTES, middle * ID_BYTES, (middle + 1) * ID_BYTES);
    if (order === 0) return offsets.readUInt32BE(middle * 4);
    if (order < 0) low = middle + 1;
    else high = middle - 1;
  }
  return undefined;
}

/** How many files and folders lie below a folder, Git's own left out. */
export async function entriesOnDisk(folder: string, signal?: AbortSignal): Promise<number> {
  let count = 0;
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    signal?.throwIfAborted();
    if (entry.name === '.git') continue;
    count++;
    if (entry.isDirectory()) count += await entriesOnDisk(join(folder, entry.name), signal);
  }
  return count;
}
