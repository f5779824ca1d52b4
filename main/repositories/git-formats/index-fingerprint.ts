import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { plainIndex } from './plain-index.ts';

const MAX_INDEX_BYTES = 32 * 1024 * 1024;
const MAX_ENTRIES = 20_000;
const FIXED_ENTRY_BYTES = 62;
const EXTENDED_OR_UNMERGED = 0x7000;

/**
 * A digest of what is staged in a working copy. Times, owners and sizes do not count, so two copies of one
 * repository with the same staged files have the same fingerprint.
 */
export async function gitIndexFingerprint(root: string): Promise<string> {
  const file = join(root, '.git', 'index');
  check((await stat(file)).size <= MAX_INDEX_BYTES);
  const data = plainIndex(await readFile(file));
  check(data.length >= 32 && data.length <= MAX_INDEX_BYTES);
  const trailer = data.length - 20;
  const sum = createHash('sha1').update(data.subarray(0, trailer)).digest();
  check(data.toString('latin1', 0, 4) === 'DIRC' && data.readUInt32BE(4) === 2);
  check(sum.equals(data.subarray(trailer)));
  const count = data.readUInt32BE(8);
  check(count <= MAX_ENTRIES);

  const fingerprint = createHash('sha256');
  let position = 12;
  for (let entry = 0; entry < count; entry++)
    position = readEntry(data, position, trailer, fingerprint);
  while (position < trailer) position = skipExtension(data, position, trailer);
  return fingerprint.digest('hex');
}

function readEntry(
  data: Buffer,
  start: number,
  trailer: number,
  fingerprint: ReturnType<typeof createHash>,
): number {
  const path = start + FIXED_ENTRY_BYTES;
  check(path < trailer);
  check((data.readUInt16BE(start + 60) & EXTENDED_OR_UNMERGED) === 0);
  const end = data.indexOf(0, path);
  check(end > path && end < trailer);
  fingerprint.update(data.subarray(start + 24, start + 28));
  fingerprint.update(data.subarray(start + 40, end + 1));
  const next = start + Math.ceil((end + 1 - start) / 8) * 8;
  check(next <= trailer && data.subarray(end, next).every((byte) => byte === 0));
  return next;
}

/** Extensions named in capitals may be ignored; any other changes what the index means. */
function skipExtension(data: Buffer, start: number, trailer: number): number {
  check(start + 8 <= trailer && /^[A-Z]{4}$/.test(data.toString('latin1', start, start + 4)));
  const next = start + 8 + data.readUInt32BE(start + 4);
  check(next <= trailer);
  return next;
}

function check(condition: boolean): asserts condition {
  if (!condition) throw new Error('The local Git index is unsupported, changed or unmerged.');
}
