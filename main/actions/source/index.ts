export {
  type BoundSource,
  collectBoundTaskSource,
  prepareBoundTaskSource,
  putBackBoundTaskSource,
} from './bound.ts';
export { boundFiles } from './inventory.ts';
export { collectTaskSource, prepareTaskSource } from './plain.ts';
export { showReviewed } from './reviewed-copy.ts';
export type { SourceFile } from './source-file.ts';
