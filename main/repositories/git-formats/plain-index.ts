import { createHash } from 'node:crypto';
import { promises } from 'node:fs';

const FIXED_BYTES = 62;
const SUM_BYTES = 20;
const EXTENDED = 0x4000;

/**
 * Git's index in the form that every reader here knows. With its settings for large repositories Git shortens the names
 * and leaves the checksum out; where only a part of the files is checked out, it says more of each.
 */
export function plainIndex(data: Buffer): Buffer {
  const end = data.length - SUM_BYTES;
  if (end < 12 || data.toString('latin1', 0, 4) !== 'DIRC') return data;
  const version = data.readUInt32BE(4);
  if (version === 2 && data.subarray(end).some(Boolean)) return data;
  const body = version === 2 ? data.subarray(0, end) : plainEntries(data.subarray(0, end), version);
  return Buffer.concat([body, createHash('sha1').update(body).digest()]);
}

function plainEntries(data: Buffer, version: number): Buffer {
  const head = Buffer.from(data.subarray(0, 12));
  head.writeUInt32BE(2, 4);
  const parts = [head];
  let position = 12;
  let name = Buffer.alloc(0);
  for (let left = data.readUInt32BE(8); left; left--) {
    const start = position;
    position += FIXED_BYTES;
    const flags = data.readUInt16BE(position - 2);
    if (flags & EXTENDED) position += 2;
    // How much of the name before it goes, as Git writes numbers of any length.
    let cut = name.length;
    if (version === 4) {
      let byte = data.readUInt8(position++);
      cut = byte & 0x7f;
      while (byte & 0x80) {
        byte = data.readUInt8(position++);
        cut = ((cut + 1) << 7) | (byte & 0x7f);
      }
    }
    const end = data.indexOf(0, position);
    if (end < 0 || cut > name.length) throw new Error('The local Git index is damaged.');
    name = Buffer.concat([name.subarray(0, name.length - cut), data.subarray(position, end)]);
    position = version === 4 ? end + 1 : start + Math.ceil((end + 1 - start) / 8) * 8;
    const entry = Buffer.alloc(Math.ceil((FIXED_BYTES + name.length + 1) / 8) * 8);
    data.copy(entry, 0, start, start + FIXED_BYTES);
    entry.writeUInt16BE(flags & ~EXTENDED, FIXED_BYTES - 2);
    name.copy(entry, FIXED_BYTES);
    parts.push(entry);
  }
  return Buffer.concat([...parts, data.subarray(position)]);
}

/** The files of the disk for Git's library, which finds every index in that form. */
export const gitFiles = {
  promises: {
    ...promises,
    async readFile(...[path, options]: Parameters<typeof promises.readFile>) {
      const content = await promises.readFile(path, options);
      const isIndex = typeof content !== 'string' && /[\\/]\.git[\\/]index$/.test(String(path));
      return isIndex ? plainIndex(content) : content;
    },
  },
};
