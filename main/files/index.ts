export { writePrivateFile } from './private-file.ts';
export { exclusiveQueue } from './queue.ts';
