import { objectId } from '../../../shared/cloud/index.ts';

const ID_BYTES = 20;

export interface TreeEntry {
  mode: string;
  name: string;
  oid: string;
}

/** What a tree's body lists, or nothing when that is not whole. */
export function treeEntries(body: Buffer): TreeEntry[] | undefined {
  const entries: TreeEntry[] = [];
  for (let start = 0; start < body.length; ) {
    const space = body.indexOf(' ', start);
    const end = space < 0 ? -1 : body.indexOf(0, space);
    const next = end + 1 + ID_BYTES;
    if (end < 0 || next > body.length) return;
    entries.push({
      mode: body.toString('latin1', start, space),
      name: body.toString('utf8', space + 1, end),
      oid: body.toString('hex', end + 1, next),
    });
    start = next;
  }
  return entries;
}

/** What a commit's body leads to, or nothing when it has no tree or names what is no object. */
export function commitLinks(body: Buffer): { tree: string; parents: string[] } | undefined {
  const [head = ''] = body.toString('latin1').split('\n\n', 1);
  const lines = head.split('\n');
  const idsAfter = (word: string, from: readonly string[]) =>
    from.filter((line) => line.startsWith(word)).map((line) => line.slice(word.length));
  const [tree = ''] = idsAfter('tree ', lines.slice(0, 1));
  const parents = idsAfter('parent ', lines);
  if ([tree, ...parents].every((id) => objectId.safeParse(id).success)) return { tree, parents };
}
