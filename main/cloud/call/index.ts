export { ask, tell } from './ask.ts';
export { boundTo } from './bound-to.ts';
export { type CloudCall, createCloudCall, EXTENSION_REQUIRED } from './cloud-call.ts';
export { persistent } from './persistent.ts';
export { transferTime } from './route-limit.ts';
