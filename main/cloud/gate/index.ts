export { createCloudGate } from './cloud-gate.ts';
