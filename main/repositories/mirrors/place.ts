/*
 * Decides where a repository's copy and its sync record lie below the root, and refuses ways there
 * that lead through links. One check is asynchronous and covers the record as well; the other is
 * synchronous and looks at the folders alone. Both walk the same list of ancestors, and what does
 * not exist yet passes.
 */
import { lstatSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { RepositoryScope } from '../../../shared/bridge/index.ts';
import { safeName } from '../../../shared/git/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { standingAt } from '../../base/files/index.ts';

/** Where the local copy of a repository lies: apart for each account of each cloud service. */
export function placeOf(
  root: string,
  account: { origin: string; userId: string },
  { orgId, siteId, kind }: RepositoryScope,
) {
  // Hashing the pair as JSON keeps its two parts distinct, where plain joining could give two
  // accounts the same text.
  const key = hashOf(JSON.stringify([account.origin, account.userId]));
  const owner = join(root, key, orgId, siteId ? 'websites' : 'workspace', siteId ?? 'shared');
  return { key, folder: join(owner, kind), metadata: join(owner, `.${kind}-sync.json`) };
}

const linkedPath = () =>
  new Error('A linked repository path needs attention; local files were preserved.');

/** Every folder from the root down to the path itself. */
function ancestorsOf(root: string, path: string): string[] {
  const base = resolve(root);
  const way = relative(base, resolve(path));
  // An absolute result is what Windows gives for a path on another drive. The root itself gives an
  // empty way and is allowed.
  if (way.startsWith('..') || isAbsolute(way))
    throw new Error('Repository directory is outside its owned root.');
  const found = [base];
  // For the root /r and the path /r/a/b this gives /r, /r/a and /r/a/b.
  for (const part of way ? way.split(sep) : []) found.push(join(found.at(-1) ?? base, part));
  return found;
}

/** Nothing on the way to the copy and its record may lead elsewhere. */
export async function refuseLinks(root: string, folder: string, metadata: string) {
  for (const path of [...ancestorsOf(root, folder), metadata]) {
    const entry = await standingAt(path);
    // A file with more than one hard link is refused too, since its content can be changed under
    // another name.
    if (entry?.isSymbolicLink() || (entry?.isFile() && entry.nlink !== 1)) throw linkedPath();
  }
}

export function plainParents(root: string, folder: string) {
  for (const path of ancestorsOf(root, folder)) {
    // The link itself is looked at, not its target, so even a link to a folder is no directory
    // here.
    const entry = lstatSync(path, { throwIfNoEntry: false });
    if (entry && !entry.isDirectory())
      throw new Error('A linked repository directory needs attention; local files were preserved.');
  }
}

export const isRepositoryPath = (path: string) => path.split('/').every(safeName);
