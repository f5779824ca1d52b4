/*
 * Encrypts texts with AES-256-GCM and opens them again. All three operations that need the key go
 * through `sealing`, which refuses before the app is ready, then takes the key from the system's
 * keychain by way of `secret-tool`, or else from a file in the profile. The first key found stays
 * in `known` for the life of the process.
 */
import { type ExecFileSyncOptions, execFileSync } from 'node:child_process';
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SafeStorage } from 'electron';
import { app } from './app.ts';

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_FILE = 'shell-key';
const ENTRY = ['application', 'trellane-development'];

/** Somebody has told their keychain to keep this program out. */
const isRefused = process.env.TRELLANE_KEYCHAIN === 'refuses';

let known: { key: Buffer; isSafe: boolean } | undefined;

/** Seals texts with a key that the system keeps; without a session to ask, the key lies in the profile. */
export const safeStorage: Pick<
  SafeStorage,
  'isEncryptionAvailable' | 'getSelectedStorageBackend' | 'encryptString' | 'decryptString'
> = {
  isEncryptionAvailable: () => app.isReady() && !isRefused,
  // Asking for the name already fetches the key, and makes one if there is none.
  getSelectedStorageBackend: () => (sealing().isSafe ? 'gnome_libsecret' : 'basic_text'),
  encryptString(text) {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', sealing().key, nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    // The parts lie in a fixed order that `decryptString` cuts by: 12 bytes of nonce, 16 of tag,
    // then the sealed text. "hello" thus becomes 33 bytes.
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
  },
  decryptString(sealed) {
    const nonce = sealed.subarray(0, NONCE_BYTES);
    const cipher = createDecipheriv('aes-256-gcm', sealing().key, nonce, {
      authTagLength: TAG_BYTES,
    });
    cipher.setAuthTag(sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    const text = sealed.subarray(NONCE_BYTES + TAG_BYTES);
    // `final` throws if the tag does not fit, so altered bytes or another key give an error
    // instead of a wrong text.
    return Buffer.concat([cipher.update(text), cipher.final()]).toString('utf8');
  },
};

function sealing() {
  if (!app.isReady()) throw new Error('safeStorage cannot be used before app is ready');
  if (isRefused) throw new Error('Encryption is not available.');
  if (!known) {
    const key = systemKey();
    known = key ? { key, isSafe: true } : { key: fileKey(), isSafe: false };
  }
  return known;
}

/**
 * Undefined sends the caller to the key file. That covers a missing session bus, a missing
 * `secret-tool`, a failure and the five-second limit; a new key is returned only once it has been
 * stored.
 */
function systemKey(): Buffer | undefined {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return;
  const options: ExecFileSyncOptions = { timeout: 5000, stdio: ['pipe', 'pipe', 'ignore'] };
  try {
    const saved = lookUp(options);
    if (saved) return Buffer.from(saved, 'base64');
    const key = randomBytes(KEY_BYTES);
    const store = ['store', '--label=Trellane (development)', ...ENTRY];
    execFileSync('secret-tool', store, { ...options, input: key.toString('base64') });
    return key;
  } catch {}
}

function lookUp(options: object): string {
  try {
    return String(execFileSync('secret-tool', ['lookup', ...ENTRY], options)).trim();
  } catch (error) {
    // Its exit code for "there is none".
    if (error instanceof Error && 'status' in error && error.status === 1) return '';
    // Passed on so that `systemKey` does not take a failed look-up for an empty keychain and store
    // a new key over the old one.
    throw error;
  }
}

function fileKey(): Buffer {
  const file = join(app.getPath('userData'), KEY_FILE);
  try {
    return readFileSync(file);
  } catch {
    const key = randomBytes(KEY_BYTES);
    // With `wx` the write fails if the file exists, so a key that is there but could not be read
    // is not replaced.
    writeFileSync(file, key, { mode: 0o600, flag: 'wx' });
    console.log(`This system keeps no secrets, so the key of the sign-in lies in ${file}.`);
    return key;
  }
}
