import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { objectId } from '../../../shared/cloud/index.ts';
import { hasCode } from '../../base/errors/index.ts';
import {
  commitLinks,
  incomplete,
  inIndex,
  inTurns,
  offsetIn,
  packIndex,
  packObjects,
  readPack,
  treeEntries,
} from '../git-formats/index.ts';

/** Proves that every commit, folder and file that belongs to the download is there. */
export async function verifyDownload(
  dir: string,
  tip: string,
  depth: number | undefined,
  signal: AbortSignal,
) {
  const { isPresent, bodyOf } = await storedObjects(join(dir, '.git/objects/pack'), signal);
  const boundary = await shallowBoundary(dir);
  if (boundary.size && !depth) throw incomplete();

  const trees = new Set<string>();
  const commits = new Set([tip]);
  for await (const oid of inTurns(commits, signal)) {
    const links = commitLinks(bodyOf(oid, 'commit'));
    if (!links) throw incomplete();
    trees.add(links.tree);
    if (!boundary.has(oid)) for (const parent of links.parents) commits.add(parent);
  }
  for (const oid of boundary) if (!commits.has(oid)) throw incomplete();
  for await (const oid of inTurns(trees, signal)) {
    const entries = treeEntries(bodyOf(oid, 'tree'));
    if (!entries) throw incomplete();
    for (const entry of entries)
      if (entry.mode === '40000') trees.add(entry.oid);
      else if (entry.mode !== '160000' && !isPresent(entry.oid)) throw incomplete();
  }
}

/** The objects of a folder's packs, each of which is proven whole first. */
async function storedObjects(folder: string, signal: AbortSignal) {
  const packs: { index: ReturnType<typeof packIndex>; objectAt: ReturnType<typeof packObjects> }[] =
    [];
  for (const name of (await readdir(folder)).filter((file) => file.endsWith('.pack'))) {
    const file = join(folder, name);
    const summary = await readPack(file, signal);
    const bytes = await readFile(file.replace(/pack$/, 'idx')).catch(() => {
      throw incomplete();
    });
    const index = packIndex(bytes, summary);
    packs.push({
      index,
      objectAt: packObjects(await readFile(file), (id) => offsetIn(index, id)),
    });
  }
  if (!packs.length) throw incomplete();

  const packOf = (id: Buffer) => packs.find(({ index }) => inIndex(index, id));
  return {
    isPresent: (oid: string) => packOf(Buffer.from(oid, 'hex')) !== undefined,
    bodyOf(oid: string, type: 'commit' | 'tree') {
      const id = Buffer.from(oid, 'hex');
      const pack = packOf(id);
      const object = pack?.objectAt(offsetIn(pack.index, id));
      if (object?.type !== type) throw incomplete();
      return object.body;
    },
  };
}

async function shallowBoundary(dir: string): Promise<Set<string>> {
  const text = await readFile(join(dir, '.git/shallow'), 'utf8').catch((error) => {
    if (hasCode(error, 'ENOENT')) return '';
    throw incomplete();
  });
  const lines = text.split('\n').filter(Boolean);
  if (!lines.every((line) => objectId.safeParse(line).success)) throw incomplete();
  return new Set(lines);
}
