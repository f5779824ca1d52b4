export { type Change, showChange, storedChange } from './persons-copy.ts';
export { collectTaskSource, prepareTaskSource } from './plain.ts';
export { showReviewed } from './reviewed-copy.ts';
export type { SourceFile } from './source-file.ts';
export { takeOutUnwanted } from './unwanted-change.ts';
