export { gitIndexFingerprint } from './index-fingerprint.ts';
export { type DecodedObject, decode, objectId } from './object.ts';
export {
  commitLinks,
  entriesOnDisk,
  incomplete,
  inIndex,
  type PackIndex,
  type PackSummary,
  packIndex,
  readPack,
  TransferFailed,
  type TreeEntry,
  treeEntries,
} from './pack.ts';
