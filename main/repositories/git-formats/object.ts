import { objectId } from '../../../shared/cloud/index.ts';
import { MAX_STORED_BYTES, objectIdOf, safeName } from '../../../shared/git/index.ts';

const TREE_MODES = new Set(['40000', '100644', '100755']);

interface DecodedObject {
  type: 'blob' | 'tree' | 'commit';
  /** Ids of the objects that this one refers to. */
  refs: string[];
}

/** Checks an object that came from outside, in Git's stored form, before anything of it is kept. */
export function decode(data: Buffer, expectedId: string): DecodedObject {
  if (data.length > MAX_STORED_BYTES || objectIdOf(data) !== expectedId)
    throw new Error('Repository object failed verification.');
  const end = data.indexOf(0);
  const header = /^(blob|tree|commit) (\d+)$/.exec(data.toString('latin1', 0, Math.max(end, 0)));
  const body = data.subarray(end + 1);
  if (!header || Number(header[2]) !== body.length)
    throw new Error('Invalid repository object header.');
  const type = header[1] as DecodedObject['type'];
  switch (type) {
    case 'blob':
      return { type, refs: [] };
    case 'tree':
      return { type, refs: treeReferences(body) };
    case 'commit':
      return { type, refs: commitReferences(body) };
    default:
      return type satisfies never;
  }
}

function commitReferences(body: Buffer): string[] {
  const [head = ''] = body.toString('utf8').split('\n\n', 1);
  const lines = head.split('\n');
  if (!lines[0]?.startsWith('tree ')) throw new Error('Repository commit has no tree.');
  return lines
    .filter((line) => line.startsWith('tree ') || line.startsWith('parent '))
    .map((line) => objectId.parse(line.slice(line.indexOf(' ') + 1)));
}

function treeReferences(body: Buffer): string[] {
  const refs: string[] = [];
  const names = new Set<string>();
  for (let start = 0; start < body.length; ) {
    const end = body.indexOf(0, start);
    const next = end + 21;
    const entry = body.toString('utf8', start, Math.max(end, start));
    const space = entry.indexOf(' ');
    const name = entry.slice(space + 1);
    const key = name.toLowerCase();
    if (
      end < 0 ||
      next > body.length ||
      space < 0 ||
      !TREE_MODES.has(entry.slice(0, space)) ||
      !safeName(name) ||
      names.has(key)
    )
      throw new Error('Unsafe repository tree.');
    names.add(key);
    refs.push(body.toString('hex', end + 1, next));
    start = next;
  }
  return refs;
}
