/*
 * Builds the index of a pack held in memory, byte for byte in Git's version 2 layout. A first walk
 * finds where each object begins; repeated passes then rebuild the objects and work out their ids,
 * and the sorted result is written as tables. `places` links the passes: each id found there lets
 * objects made from it be read.
 */
import { createHash } from 'node:crypto';
import { crc32 } from 'node:zlib';
import { incomplete } from './pack.ts';
import { packEntry, packObjects } from './pack-objects.ts';
import { inTurns } from './turns.ts';

const HEAD_BYTES = 12;
const SUM_BYTES = 20;

interface PackedObject {
  offset: number;
  checksum: number;
}

/** Git's index of a pack that has just come. Each object counts under the id of its bytes, whatever the sender says. */
export async function indexPack(pack: Buffer, signal: AbortSignal): Promise<Buffer> {
  const places = new Map<string, PackedObject>();
  // Looks into `places` at the time of each call, so it finds ids added since.
  const objectAt = packObjects(pack, (id) => places.get(id.toString('hex'))?.offset);
  let waiting: PackedObject[] = [];
  for await (const place of inTurns(placesIn(pack), signal)) waiting.push(place);
  while (waiting.length) {
    const later: PackedObject[] = [];
    for await (const place of inTurns(waiting, signal)) {
      const object = objectAt(place.offset);
      if (object) places.set(idOf(object), place);
      // What it is made from comes behind it.
      else later.push(place);
    }
    // A pass that placed nothing would repeat forever: a base is missing. If A is made from B,
    // which lies behind it, the first pass places B and the second A.
    if (later.length === waiting.length) throw incomplete();
    waiting = later;
  }
  return written(places, pack.subarray(-SUM_BYTES));
}

function* placesIn(pack: Buffer): Generator<PackedObject> {
  const end = pack.length - SUM_BYTES;
  if (end < HEAD_BYTES || pack.toString('latin1', 0, 4) !== 'PACK') throw incomplete();
  let offset = HEAD_BYTES;
  for (let left = pack.readUInt32BE(8); left; left--) {
    // A pack does not say how long an entry is when packed; its end shows only once it is
    // unpacked.
    const next = packEntry(pack, offset).end;
    if (next > end) throw incomplete();
    yield { offset, checksum: crc32(pack.subarray(offset, next)) };
    offset = next;
  }
  // The objects must fill the pack exactly up to its closing sum; bytes left over are refused too.
  if (offset !== end) throw incomplete();
}

const idOf = ({ type, body }: { type: string; body: Buffer }) =>
  createHash('sha1').update(`${type} ${body.length}\0`).update(body).digest('hex');

function written(places: ReadonlyMap<string, PackedObject>, packSum: Buffer): Buffer {
  // Lowercase hex sorts as the bytes do, and readers search the ids by halving, so they must
  // ascend.
  const sorted = [...places].sort(([one], [other]) => (one < other ? -1 : 1));
  const words = (values: readonly number[]) => {
    const data = Buffer.alloc(values.length * 4);
    for (const [index, value] of values.entries()) data.writeUInt32BE(value, index * 4);
    return data;
  };
  let count = 0;
  // For every first byte, how many ids begin with it or a smaller one.
  const upTo = Array.from({ length: 256 }, (_, first) => {
    const isCounted = ([id]: [string, PackedObject]) =>
      Number.parseInt(id.slice(0, 2), 16) <= first;
    // `count` carries on from one first byte to the next, so the ids are walked once. Ids that
    // begin with 00, 02 and 02 give 1, 1, 3, and 3 from there on.
    for (let next = sorted[count]; next && isCounted(next); next = sorted[count]) count++;
    return count;
  });
  const index = Buffer.concat([
    Buffer.from('\xfftOc\0\0\0\x02', 'latin1'),
    words(upTo),
    Buffer.from(sorted.map(([id]) => id).join(''), 'hex'),
    words(sorted.map(([, { checksum }]) => checksum)),
    words(sorted.map(([, place]) => place.offset)),
    packSum,
  ]);
  return Buffer.concat([index, createHash('sha1').update(index).digest()]);
}
