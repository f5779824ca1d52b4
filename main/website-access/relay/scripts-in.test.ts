import { expect, test } from 'vitest';
import { scriptsIn } from './scripts-in.ts';

const number = (value: number) => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
};
const text = (value: string | Buffer) => {
  const bytes = Buffer.from(value);
  return Buffer.concat([number(bytes.length), bytes]);
};
const packet = (type: number, ...parts: Buffer[]) =>
  text(Buffer.concat([Buffer.of(type), number(7), ...parts]));

test.each([1, 7, 1000, 1_000_000])(
  'a file transfer’s paths are read in pieces of %i bytes',
  (size) => {
    const [init, open, write, remove, rename, extended] = [1, 3, 6, 13, 18, 200];
    const sent = Buffer.concat([
      packet(init),
      packet(open, text('../it’s a trail/x.php'), number(26), number(0)),
      packet(write, text('handle'), text(packet(remove, text('no/path')))),
      packet(write, text('handle'), text(Buffer.alloc(50_000, '/'))),
      packet(rename, text('one'), text('/srv/two')),
      packet(extended, text('posix-rename@openssh.com'), text('../a'), text('../b')),
    ]);
    const read = scriptsIn({ kind: 'sftp' });
    const scripts: string[] = [];
    for (let at = 0; at < sent.length; at += size)
      scripts.push(...(read(sent.subarray(at, at + size))?.split('\n') ?? []));
    expect(scripts).toEqual([
      "sftp '../it’s a trail/x.php'",
      'sftp one',
      'sftp /srv/two',
      'sftp posix-rename@openssh.com',
      'sftp ../a',
      'sftp ../b',
    ]);
  },
);
