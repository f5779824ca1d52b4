export { preparedFileDigest } from './prepared-digest.ts';
