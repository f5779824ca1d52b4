export { skillSource } from './source.ts';
