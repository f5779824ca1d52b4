export { writePrivateFile } from './private-file.ts';
export { exclusiveQueue, keyedQueue } from './queue.ts';
export { standingAt } from './standing-at.ts';
