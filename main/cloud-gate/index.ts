export { type CloudGateOptions, createCloudGate, type SupportOutbox } from './cloud-gate.ts';
