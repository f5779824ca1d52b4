export { gitIndexFingerprint } from './index-fingerprint.ts';
export { commitLinks, treeEntries } from './links.ts';
export { decode } from './object.ts';
export {
  entriesOnDisk,
  incomplete,
  inIndex,
  packIndex,
  readPack,
  TransferFailed,
} from './pack.ts';
export { gitFiles } from './plain-index.ts';
