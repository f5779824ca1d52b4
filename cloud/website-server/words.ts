import { StringDecoder } from 'node:string_decoder';
import { beginningOf } from '../../shared/excerpt.ts';

/** Holds what comes of a command's words, up to so many bytes, and drops the rest. */
export function collected(most: number) {
  // Each piece is read at once: all of them together would hold up everybody else.
  const decoder = new StringDecoder();
  let text = '';
  let bytes = 0;
  return {
    add(piece: Buffer) {
      if (bytes < most) text += decoder.write(piece.subarray(0, most - bytes));
      bytes += piece.length;
    },
    text: () => text + decoder.end(),
    isCut: () => bytes > most,
  };
}

/** Why a command has failed, as far as a person reads it. */
export const reasonIn = (stderr: string) =>
  beginningOf(stderr.trim().split('\n').at(-1) ?? '', 500);
