import { readFile } from 'node:fs/promises';
import { readableText, safeContextPath } from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { joinTexts } from '../../../shared/join-texts.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { readBlob, type TrackedFile } from './repository.ts';

/** Both changes of a common version in one text; nothing where they exclude each other, or one is no text. */
export function joinedContent(
  path: string,
  common: Uint8Array,
  cloud: Uint8Array,
  own: Uint8Array,
): string | undefined {
  const [text, first, second] = [common, cloud, own].map(readableText);
  if (text === undefined || first === undefined || second === undefined) return undefined;
  const content = joinTexts(text, { first, second, prose: safeContextPath(path) });
  const isBroken = path.endsWith('.json') && parsedJson(content ?? '') === undefined;
  return isBroken ? undefined : content;
}

export interface JoinedFile {
  executable: boolean;
  content: string;
}

/** A file that was changed on this computer and in the cloud, with both changes; nothing where they exclude each other. */
export async function joinedFile(
  /** Where the objects of both commits lie. */
  dir: string,
  file: string,
  versions: {
    path: string;
    before: TrackedFile | undefined;
    after: TrackedFile | undefined;
    local: TrackedFile | undefined;
  },
): Promise<JoinedFile | undefined> {
  const { path, before, after, local } = versions;
  if (!before || !after || !local) return undefined;
  const own = await readFile(file);
  // An agent may still be writing it.
  if (blobId(own) !== local.oid) return undefined;
  const [common, cloud] = await Promise.all([before, after].map(({ oid }) => readBlob(dir, oid)));
  const content = common && cloud && joinedContent(path, common, cloud, own);
  if (content === undefined) return undefined;
  const isOwnMode = before.executable === after.executable;
  return { executable: (isOwnMode ? local : after).executable, content };
}
