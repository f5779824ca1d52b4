import { constants } from 'node:fs';
import { open } from 'node:fs/promises';

/** Reads a small JSON file that stands there itself. A missing one fails with the system's own "ENOENT". */
export async function boundedJson(file: string, mostBytes: number): Promise<unknown> {
  // Without waiting: a pipe in the file's place would never open.
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants;
  const handle = await open(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const found = await handle.stat();
    if (!found.isFile() || found.size > mostBytes) throw new Error('Invalid metadata');
    const buffer = Buffer.alloc(mostBytes + 1);
    let length = 0;
    for (let read = 1; read && length <= mostBytes; length += read)
      ({ bytesRead: read } = await handle.read(buffer, length, buffer.length - length));
    if (length > mostBytes) throw new Error('Invalid metadata');
    return JSON.parse(buffer.toString('utf8', 0, length));
  } finally {
    await handle.close();
  }
}
