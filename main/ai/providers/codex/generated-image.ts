import { readFileSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, relative, resolve } from 'node:path';
import { MAX_IMAGE_BYTES } from '../../../../shared/cloud/index.ts';
import type { JsonObject } from '../../../../shared/parsed.ts';

const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');

/**
 * The picture of an image item as a PNG data URL: Codex sends it along, or names the file in the working
 * folder. It is read at once, as the end of the turn can be the very next line.
 */
export function codexGeneratedImage({ result, savedPath }: JsonObject, cwd: string) {
  const bytes = typeof result === 'string' && result ? decoded(result) : fileIn(cwd, savedPath);
  if (!bytes?.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE)) return undefined;
  return `data:image/png;base64,${bytes.toString('base64')}`;
}

function decoded(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64');
  return bytes.length <= MAX_IMAGE_BYTES ? bytes : undefined;
}

function fileIn(folder: string, path: unknown): Buffer | undefined {
  if (typeof path !== 'string') return undefined;
  try {
    const file = realpathSync(resolve(folder, path));
    const way = relative(realpathSync(folder), file);
    const { size } = statSync(file);
    if (way.startsWith('..') || isAbsolute(way) || size > MAX_IMAGE_BYTES) return undefined;
    return readFileSync(file);
  } catch {
    return undefined;
  }
}
