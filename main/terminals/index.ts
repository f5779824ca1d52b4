export { createTerminals, type TerminalsOptions } from './terminals.ts';
