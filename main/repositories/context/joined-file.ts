import { readFile } from 'node:fs/promises';
import { readableText, safeContextPath } from '../../../shared/cloud/index.ts';
import { blobId } from '../../../shared/git/index.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import { joinTexts } from './join-texts.ts';
import { readBlob, type TrackedFile } from './repository.ts';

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
  const [common, first, second] = [
    readableText(await readBlob(dir, before.oid)),
    readableText(await readBlob(dir, after.oid)),
    readableText(own),
  ];
  if (common === undefined || first === undefined || second === undefined) return undefined;
  const content = joinTexts(common, { first, second, prose: safeContextPath(path) });
  if (content === undefined || (path.endsWith('.json') && parsedJson(content) === undefined))
    return undefined;
  const isOwnMode = before.executable === after.executable;
  return { executable: (isOwnMode ? local : after).executable, content };
}
