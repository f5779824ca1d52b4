export { gitIndexFingerprint } from './index-fingerprint.ts';
export { indexPack } from './index-pack.ts';
export { commitLinks, type TreeEntry, treeEntries } from './links.ts';
export { decode } from './object.ts';
export {
  entriesOnDisk,
  incomplete,
  inIndex,
  offsetIn,
  packIndex,
  readPack,
  TransferFailed,
} from './pack.ts';
export { packObjects } from './pack-objects.ts';
export { gitFiles } from './plain-index.ts';
export { inTurns } from './turns.ts';
