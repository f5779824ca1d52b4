export { type CloudCall, createCloudCall } from './cloud-call.ts';
