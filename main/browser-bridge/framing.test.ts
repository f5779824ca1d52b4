/*
 * Feeds encoded and handmade frames through a decoder, which must yield whole messages until the
 * first fault.
 */
import { expect, test } from 'vitest';
import { framing } from './framing.ts';

const read = (...chunks: Buffer[]) => {
  const seen: unknown[] = [];
  const decode = framing.decoder(
    (message) => seen.push(message),
    () => seen.push('broken'),
  );
  for (const chunk of chunks) decode(chunk);
  return seen;
};
/**
 * Builds frames without the encoder's checks, so that faulty ones can be made.
 */
const frame = (body: string) => {
  const length = Buffer.alloc(4);
  length.writeUInt32LE(Buffer.byteLength(body));
  return Buffer.concat([length, Buffer.from(body)]);
};

test('messages arrive whole, however the stream is cut', () => {
  const both = Buffer.concat([framing.encode({ a: 'ї' }), framing.encode([2])]);
  expect(read(both)).toEqual([{ a: 'ї' }, [2]]);
  // Single bytes also split the two-byte letter.
  expect(read(...[...both].map((byte) => Buffer.from([byte])))).toEqual([{ a: 'ї' }, [2]]);
});

test('a message holds 256 KiB and no more, and nothing is read behind a fault', () => {
  // Two quotes bring this to 262,144 bytes.
  const largest = 'x'.repeat(262_142);
  expect(read(framing.encode(largest))).toEqual([largest]);
  expect(() => framing.encode(`${largest}x`)).toThrow('Message too large');
  // The bodies are one byte too long, empty, one byte short of the minimum, and not JSON.
  for (const fault of [frame(JSON.stringify(`${largest}x`)), frame(''), frame('1'), frame('{a}')])
    expect(read(framing.encode(1.5), fault, framing.encode(2.5))).toEqual([1.5, 'broken']);
});
