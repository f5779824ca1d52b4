import { statSync } from 'node:fs';

/** Tells a folder from a copy of it, on another computer or out of a backup, which has another number on its disk. */
export const numberOnDisk = (folder: string) => `${statSync(folder, { bigint: true }).ino}`;
