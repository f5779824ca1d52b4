export { freePort } from './free-port.ts';
export { type ContainedPhp, containedPhpProfile } from './profile.ts';
