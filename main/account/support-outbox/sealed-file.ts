/*
 * Keeps a text on disk in encrypted form: saving encrypts it before the file is written, and
 * reading takes the whole file and decrypts it.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { SafeStorage } from 'electron';
import { hasCode } from '../../base/errors/index.ts';
import { atomicFileSync } from '../../base/files/index.ts';

export type SecretStorage = Pick<SafeStorage, 'encryptString' | 'decryptString'>;

/** Nothing when there is no such file. One that cannot be read fails. */
export function readSealed(secrets: SecretStorage, file: string): string | undefined {
  let sealed: Buffer;
  try {
    sealed = readFileSync(file);
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
  return secrets.decryptString(sealed);
}

export function saveSealed(secrets: SecretStorage, file: string, text: string) {
  // The first save for a folder finds none yet; one made here is open to its owner alone.
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  atomicFileSync(file, secrets.encryptString(text));
}
