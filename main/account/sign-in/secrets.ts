import type { SafeStorage } from 'electron';

/** Makes a text unreadable for other programs, and readable again. */
export interface Secrets {
  seal(text: string): string;
  open(sealed: string): string;
}

export const systemSecrets = (
  storage: Pick<SafeStorage, 'encryptString' | 'decryptString'>,
): Secrets => ({
  seal: (text) => storage.encryptString(text).toString('base64'),
  open: (sealed) => storage.decryptString(Buffer.from(sealed, 'base64')),
});

/** For a storage that never reaches the disk: it also works where the system keeps no secrets. */
export const keptInMemory: Secrets = { seal: (text) => text, open: (sealed) => sealed };

/** Whether nobody can read them on the disk: some Linux systems have no keyring, and then the key lies open. */
export const keepsSecrets = (
  storage: Pick<SafeStorage, 'isEncryptionAvailable'> &
    Partial<Pick<SafeStorage, 'getSelectedStorageBackend'>>,
) => storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== 'basic_text';
