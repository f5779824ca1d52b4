/*
 * Builds a version 2 Git index in memory and puts it in place of `.git/index`: a 12-byte header,
 * one entry for each file, and a SHA-1 over all of that. Object ids and modes come from the given
 * map, while times, owner, inode and size come from the file on disk.
 */
import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { type FileMap, replaceFile, type TrackedFile } from './repository.ts';

const FIXED_BYTES = 62;

/** Writes Git's index for a commit's files, so that Git itself sees the working copy as it is. */
export async function writeIndex(dir: string, files: FileMap) {
  const entries = await Promise.all(
    [...files].map(async ([path, file]) => indexEntry(dir, Buffer.from(path), file)),
  );
  // Git expects entries in the order of their path bytes, so buffers are compared, not strings.
  entries.sort((one, other) => one.path.compare(other.path));
  const head = Buffer.alloc(12);
  head.write('DIRC');
  head.writeUInt32BE(2, 4);
  head.writeUInt32BE(entries.length, 8);
  const body = Buffer.concat([head, ...entries.map(({ data }) => data)]);
  const sum = createHash('sha1').update(body).digest();
  await replaceFile(dir, '.git/index', Buffer.concat([body, sum]));
}

async function indexEntry(dir: string, path: Buffer, { oid, executable }: TrackedFile) {
  // At least one zero byte must end the path: 9 bytes of path give 72 in all with one zero, 10
  // give 80 with eight.
  const data = Buffer.alloc(Math.ceil((FIXED_BYTES + path.length + 1) / 8) * 8);
  // A file that can't be read here keeps zeros in these fields, but still gets its entry.
  const state = await lstat(join(dir, path.toString()), { bigint: true }).catch(() => undefined);
  if (state) {
    // Only the low 32 bits fit; a larger inode number would otherwise make the write throw.
    const word = (value: bigint, at: number) => data.writeUInt32BE(Number(value & 0xffffffffn), at);
    word(state.ctimeNs / 1_000_000_000n, 0);
    word(state.ctimeNs % 1_000_000_000n, 4);
    word(state.mtimeNs / 1_000_000_000n, 8);
    word(state.mtimeNs % 1_000_000_000n, 12);
    word(state.dev, 16);
    word(state.ino, 20);
    word(state.uid, 28);
    word(state.gid, 32);
    word(state.size, 36);
  }
  data.writeUInt32BE(executable ? 0o100755 : 0o100644, 24);
  data.write(oid, 40, 'hex');
  data.writeUInt16BE(Math.min(path.length, 0xfff), 60);
  path.copy(data, FIXED_BYTES);
  return { path, data };
}
