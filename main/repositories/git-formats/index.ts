export { gitIndexFingerprint } from './index-fingerprint.ts';
export { decode } from './object.ts';
export {
  commitLinks,
  entriesOnDisk,
  incomplete,
  inIndex,
  packIndex,
  readPack,
  TransferFailed,
  treeEntries,
} from './pack.ts';
