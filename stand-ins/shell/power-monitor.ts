import { EventEmitter } from 'node:events';

/** Here a system that shuts down is heard of by its signal alone. */
export const powerMonitor = new EventEmitter();
