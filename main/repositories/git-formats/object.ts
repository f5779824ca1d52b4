/*
 * Checks one object in Git's stored form and answers its type and the ids it refers to. Size and
 * id come first, then the header, then the body according to its type; any failure throws, so a
 * caller gets a result only for an object that passed every step.
 */
import { MAX_STORED_BYTES, objectIdOf, safeName } from '../../../shared/git/index.ts';
import { commitLinks, treeEntries } from './links.ts';

/**
 * Folder, plain file and executable file. Links and submodules have other modes and are thereby
 * refused.
 */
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
  // Without a zero byte `end` is -1; the header is then empty and does not match.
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
  const links = commitLinks(body);
  if (!links) throw new Error('Repository commit has no tree.');
  return [links.tree, ...links.parents];
}

function treeReferences(body: Buffer): string[] {
  const entries = treeEntries(body);
  // Names are compared in lower case: Readme.md and README.md leave one name for two entries. A
  // broken tree has no entries, so 0 is held against `undefined` and it is refused as well.
  const names = new Set(entries?.map(({ name }) => name.toLowerCase()));
  if (
    names.size !== entries?.length ||
    !entries.every(({ mode, name }) => TREE_MODES.has(mode) && safeName(name))
  )
    throw new Error('Unsafe repository tree.');
  return entries.map(({ oid }) => oid);
}
