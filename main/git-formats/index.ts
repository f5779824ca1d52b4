export { gitIndexFingerprint } from './index-fingerprint.ts';
export { decode } from './object.ts';
export { commitLinks, entriesOnDisk, inIndex, packIndex, readPack, treeEntries } from './pack.ts';
