import { beginningOf } from '../../shared/excerpt.ts';

/** Holds what comes of a command's words, up to so many bytes, and drops the rest. */
export function collected(most: number) {
  let held = Buffer.alloc(0);
  let bytes = 0;
  return {
    add(piece: Buffer) {
      const wanted = Math.min(bytes + piece.length, most);
      // Pieces of a few bytes would each take up much more than that.
      if (wanted > held.length) held = Buffer.concat([held], Math.min(2 * wanted, most));
      piece.copy(held, bytes);
      bytes += piece.length;
    },
    text: () => held.toString('utf8', 0, bytes),
    isCut: () => bytes > most,
  };
}

/** Why a command has failed, as far as a person reads it. */
export const reasonIn = (stderr: string) =>
  beginningOf(stderr.trim().split('\n').at(-1) ?? '', 300);
