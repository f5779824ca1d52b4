import { createHash } from 'node:crypto';

/** SHA-256 as 64 lower-case hexadecimal digits; a text counts by its UTF-8 bytes. */
export const hashOf = (content: string | Uint8Array) =>
  createHash('sha256').update(content).digest('hex');

/** The same text always gives the same UUID. */
export function uuidOf(text: string): string {
  const digest = hashOf(text);
  const part = (from: number, to: number) => digest.slice(from - 1, to);
  return `${part(1, 8)}-${part(9, 12)}-4${part(14, 16)}-a${part(18, 20)}-${part(21, 32)}`;
}
