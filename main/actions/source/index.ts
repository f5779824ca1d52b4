export { type Change, change, showChange } from './persons-copy.ts';
export { collectTaskSource, prepareTaskSource } from './plain.ts';
export { showReviewed } from './reviewed-copy.ts';
export type { SourceFile } from './source-file.ts';
