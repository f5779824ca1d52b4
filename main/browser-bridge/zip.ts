import { constants } from 'node:fs';
import { inflateRawSync } from 'node:zlib';

const DIRECTORY_END = Buffer.from('PK\x05\x06');
const STORED = 0;

interface ZipEntry {
  name: string;
  isFile: boolean;
  /** As the archive states it. */
  size: number;
  /** Fails when there is more than the limit. */
  read(limit: number): Buffer;
}

/** The entries of an archive that is known to be whole, with what unpacking libraries keep to themselves. */
export function zipEntries(archive: Buffer): ZipEntry[] {
  const end = archive.lastIndexOf(DIRECTORY_END);
  const count = archive.readUInt16LE(end + 10);
  let at = archive.readUInt32LE(end + 16);
  return Array.from({ length: count }, () => {
    const [nameLength = 0, extra = 0, comment = 0] = [28, 30, 32].map((offset) =>
      archive.readUInt16LE(at + offset),
    );
    const method = archive.readUInt16LE(at + 10);
    const packedSize = archive.readUInt32LE(at + 20);
    const kind = (archive.readUInt32LE(at + 38) >>> 16) & constants.S_IFMT;
    const header = archive.readUInt32LE(at + 42);
    const name = archive.toString('utf8', at + 46, at + 46 + nameLength);
    const entry: ZipEntry = {
      name,
      // Archives from other systems leave the kind open.
      isFile: (kind === constants.S_IFREG || kind === 0) && !name.endsWith('/'),
      size: archive.readUInt32LE(at + 24),
      read(limit) {
        const begin =
          header + 30 + archive.readUInt16LE(header + 26) + archive.readUInt16LE(header + 28);
        const packed = archive.subarray(begin, begin + packedSize);
        return method === STORED ? packed : inflateRawSync(packed, { maxOutputLength: limit });
      },
    };
    at += 46 + nameLength + extra + comment;
    return entry;
  });
}
