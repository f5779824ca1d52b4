import { createHash } from 'node:crypto';

/** SHA-256 as 64 lower-case hexadecimal digits; a text counts by its UTF-8 bytes. */
export const hashOf = (content: string | Uint8Array) =>
  createHash('sha256').update(content).digest('hex');
