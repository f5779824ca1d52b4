export {
  atomicExchange,
  atomicFile,
  atomicFileSync,
  atomicLink,
  atomicProgram,
  atomicRewrite,
} from './atomic-file.ts';
export { copyWhole } from './copy-whole.ts';
export { isFinderFile } from './finder-file.ts';
export { inSlices } from './in-slices.ts';
export { madeFolder } from './made-folder.ts';
export { numberOnDisk } from './number-on-disk.ts';
export { exclusiveQueue, keyedQueue } from './queue.ts';
export { readRecord } from './read-record.ts';
export { runFolder } from './run-folder.ts';
export { standingAt } from './standing-at.ts';
