/** The most that one message may take, as the browser's side of the connection agrees to. */
const LARGEST = 256 * 1024;
const SMALLEST = 2;
const LENGTH_BYTES = 4;

/** Messages on the browser's connection: JSON, each behind its length as a little-endian number. */
export const framing = {
  encode(value: unknown): Buffer {
    const body = Buffer.from(JSON.stringify(value));
    if (body.length > LARGEST) throw new Error('Message too large');
    const length = Buffer.alloc(LENGTH_BYTES);
    length.writeUInt32LE(body.length);
    return Buffer.concat([length, body]);
  },

  /** Takes the chunks of a stream. After the first fault nothing of it is read any more. */
  decoder(onMessage: (message: unknown) => void, onError: () => void) {
    let buffered = Buffer.alloc(0);
    let broken = false;
    return (chunk: Buffer) => {
      if (broken) return;
      buffered = Buffer.concat([buffered, chunk]);
      try {
        while (buffered.length >= LENGTH_BYTES) {
          const end = LENGTH_BYTES + buffered.readUInt32LE();
          if (end > LENGTH_BYTES + LARGEST || end < LENGTH_BYTES + SMALLEST)
            throw new Error('Invalid message length');
          if (buffered.length < end) return;
          const message = JSON.parse(buffered.toString('utf8', LENGTH_BYTES, end));
          buffered = buffered.subarray(end);
          onMessage(message);
        }
      } catch {
        broken = true;
        onError();
      }
    };
  },
};
