export { provisionLocalWordPress } from './provision.ts';
