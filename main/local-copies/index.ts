export { type ProvisioningParts, provisionLocalWordPress } from './provision.ts';
export type { RuntimeStart } from './site-steps.ts';
