import { basename } from 'node:path';

/** macOS leaves such a file in every folder that somebody looks at, and changes it as it likes. */
export const isFinderFile = (path: string): boolean => basename(path) === '.DS_Store';
