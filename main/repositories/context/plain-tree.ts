import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { inSlices, standingAt } from '../../base/files/index.ts';

const linked = () =>
  new Error('A linked context path needs attention; local files were preserved.');

/**
 * Makes sure that everything below a path belongs to it alone. A link could lead a download or an upload
 * to any other file of the person, so it is refused and never repaired. A missing path is fine.
 */
export async function plainContextTree(path: string): Promise<void> {
  const entry = await standingAt(path);
  if (!entry) return;
  if (!entry.isDirectory() || (await linksBelow(path)).length) throw linked();
}

/**
 * The links of a working copy, in which tools of an agent may leave some. Whoever works in it must not read, write
 * or send anything through them (`leadsAway`). Git's own folder has none, or the work ends.
 */
export async function linksOf(dir: string): Promise<ReadonlySet<string>> {
  const entry = await standingAt(dir);
  if (!entry) return new Set();
  if (!entry.isDirectory()) throw linked();
  const links = await linksBelow(dir);
  const paths = links.map((link) => relative(dir, link).split(sep).join('/'));
  if (paths.some((path) => path === '.git' || path.startsWith('.git/'))) throw linked();
  return new Set(paths);
}

/** Whether a path is one of the links, or lies behind one. */
export const leadsAway = (links: ReadonlySet<string>, path: string): boolean =>
  links.size > 0 &&
  path.split('/').some((_, count, steps) => links.has(steps.slice(0, count + 1).join('/')));

/** Git's objects lie in up to 256 folders of this form, of which a save changes a few. */
const OBJECTS = /[\\/]\.git[\\/]objects[\\/][0-9a-f]{2}$/;
/** When the folders of objects without a link had last changed: a new link would change its folder again. */
const plainSince = new Map<string, number>();
/** In milliseconds: some file systems tell changes apart by the second. */
const SETTLED = 1000;

async function linksBelow(top: string): Promise<string[]> {
  const links: string[] = [];
  const folders = [top];
  await inSlices(folders, (folder) => {
    const changed = OBJECTS.test(folder) ? lstatSync(folder).ctimeMs : undefined;
    if (changed !== undefined && plainSince.get(folder) === changed) return;
    // Before it is read: a link that comes while it is must change the folder's time.
    const isSettled = changed !== undefined && Date.now() - changed > SETTLED;
    const found = links.length + folders.length;
    for (const child of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, child.name);
      if (child.isDirectory()) folders.push(path);
      else if (!isPlain(lstatSync(path, { throwIfNoEntry: false }))) links.push(path);
    }
    if (isSettled && links.length + folders.length === found) plainSince.set(folder, changed);
  });
  return links;
}

// A file that has gone meanwhile does no harm.
const isPlain = (entry: Stats | undefined) => !entry || (entry.isFile() && entry.nlink === 1);

/** The state of a regular file that nothing else links to. */
export async function plainFile(path: string) {
  const entry = await standingAt(path);
  if (!isPlain(entry)) throw linked();
  return entry;
}
