export { type LocalPrograms, localPrograms } from './programs.ts';
