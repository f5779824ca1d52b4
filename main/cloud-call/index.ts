export { type CloudCall, createCloudCall, type Method } from './cloud-call.ts';
