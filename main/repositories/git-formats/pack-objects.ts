import { inflateSync } from 'node:zlib';
import { incomplete } from './pack.ts';

const TYPES = new Map([
  [1, 'commit'],
  [2, 'tree'],
  [3, 'blob'],
  [4, 'tag'],
]);
const CHANGES_AT_DISTANCE = 6;
const CHANGES_OF_ID = 7;
const ID_BYTES = 20;

const MOST_OBJECT_BYTES = 512 * 1024 * 1024;
/** Objects that others are made from lie shortly before them, so the last ones are kept. */
const KEPT_BYTES = 32 * 1024 * 1024;

interface PackedObject {
  type: string;
  body: Buffer;
}

/** What stands at one place of a pack: an object, or the changes that make it from another one. */
interface Entry {
  type: string | undefined;
  base: { offset: number } | { id: Buffer } | undefined;
  data: Buffer;
  end: number;
}

/** Reads the objects of a pack. `offsetOf` finds those that others are made from by their ids. */
export function packObjects(pack: Buffer, offsetOf: (id: Buffer) => number | undefined) {
  const kept = new Map<number, PackedObject>();
  let bytes = 0;

  const keep = (offset: number, object: PackedObject) => {
    kept.set(offset, object);
    bytes += object.body.length;
    for (const [oldest, { body }] of kept) {
      if (bytes <= KEPT_BYTES) break;
      kept.delete(oldest);
      bytes -= body.length;
    }
  };

  /** Nothing where an object is not known from which this one is made. */
  const objectAt = (offset: number | undefined): PackedObject | undefined => {
    if (offset === undefined) return undefined;
    const known = kept.get(offset);
    if (known) return known;
    const { type, base, data } = packEntry(pack, offset);
    let object: PackedObject;
    if (type) object = { type, body: data };
    else {
      const former = objectAt(base && ('id' in base ? offsetOf(base.id) : base.offset));
      if (!former) return undefined;
      object = { type: former.type, body: changed(former.body, data) };
    }
    keep(offset, object);
    return object;
  };
  return objectAt;
}

export function packEntry(pack: Buffer, offset: number): Entry {
  let at = offset;
  let byte = pack.readUInt8(at++);
  const kind = (byte >> 4) & 7;
  let length = byte & 15;
  for (let unit = 16; byte & 128; unit *= 128) {
    byte = pack.readUInt8(at++);
    length += (byte & 127) * unit;
  }
  let base: Entry['base'];
  if (kind === CHANGES_AT_DISTANCE) {
    byte = pack.readUInt8(at++);
    let distance = byte & 127;
    while (byte & 128) {
      byte = pack.readUInt8(at++);
      distance = (distance + 1) * 128 + (byte & 127);
    }
    if (!distance) throw incomplete();
    base = { offset: offset - distance };
  } else if (kind === CHANGES_OF_ID) {
    base = { id: pack.subarray(at, at + ID_BYTES) };
    at += ID_BYTES;
  }
  const type = TYPES.get(kind);
  if ((!type && !base) || length > MOST_OBJECT_BYTES) throw incomplete();
  const { data, read } = inflated(pack.subarray(at), length);
  return { type, base, data, end: at + read };
}

const SMALLEST_PIECE = 64;
const LARGEST_PIECE = 1024 * 1024;

/** Unpacks what begins here, and answers how much of the input it took. */
function inflated(input: Buffer, length: number) {
  const { buffer, engine } = inflateSync(input, {
    info: true,
    chunkSize: Math.min(Math.max(length, SMALLEST_PIECE), LARGEST_PIECE),
    maxOutputLength: Math.max(length, 1),
  }) as unknown as { buffer: Buffer; engine: { bytesWritten: number } };
  if (buffer.length !== length) throw incomplete();
  return { data: buffer, read: engine.bytesWritten };
}

/** Carries out changes: pieces of the former object, and new bytes between them. */
function changed(former: Buffer, changes: Buffer): Buffer {
  let at = 0;
  const next = () => changes.readUInt8(at++);
  const size = () => {
    let value = 0;
    for (let unit = 1, more = true; more; unit *= 128) {
      const byte = next();
      value += (byte & 127) * unit;
      more = byte > 127;
    }
    return value;
  };
  /** A number of which only the bytes that are not zero stand there. */
  const sparse = (present: number, most: number) => {
    let value = 0;
    for (let place = 0; place < most; place++)
      if (present & (1 << place)) value += next() * 256 ** place;
    return value;
  };

  if (size() !== former.length) throw incomplete();
  const length = size();
  if (length > MOST_OBJECT_BYTES) throw incomplete();
  const body = Buffer.allocUnsafe(length);
  let filled = 0;
  while (at < changes.length) {
    const order = next();
    const isCopy = order > 127;
    const from = isCopy ? sparse(order, 4) : at;
    const count = isCopy ? sparse(order >> 4, 3) || 65_536 : order;
    const source = isCopy ? former : changes;
    if (!count || from + count > source.length || filled + count > length) throw incomplete();
    source.copy(body, filled, from, from + count);
    filled += count;
    if (!isCopy) at += count;
  }
  if (filled !== length) throw incomplete();
  return body;
}
