export { ask, tell } from './ask.ts';
export { type CloudCall, createCloudCall } from './cloud-call.ts';
