import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Keeps what the database must not give away: a copy of it alone opens no server. */
export interface Secrets {
  seal(text: string): string;
  open(sealed: string): string;
}

const ALGORITHM = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The key lies in a file that only the service's own account can read; a new service makes it. */
export const secretsWithKeyIn = (file: string): Secrets => secretsWith(keyIn(file));

/** The key comes from a setting, in Base64. */
export function secretsWithKey(text: string): Secrets {
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES)
    throw new Error(`The key for the access to servers must have ${KEY_BYTES} bytes, in Base64.`);
  return secretsWith(key);
}

function secretsWith(key: Buffer): Secrets {
  return {
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(ALGORITHM, key, nonce);
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), content]).toString('base64');
    },
    open(sealed) {
      const bytes = Buffer.from(sealed, 'base64');
      const content = NONCE_BYTES + TAG_BYTES;
      const decipher = createDecipheriv(ALGORITHM, key, bytes.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, content));
      return decipher.update(bytes.subarray(content), undefined, 'utf8') + decipher.final('utf8');
    },
  };
}

function keyIn(file: string): Buffer {
  mkdirSync(dirname(file), { recursive: true });
  if (!existsSync(file)) {
    // Whole at once, and never in place of one that another instance has made meanwhile.
    const own = `${file}.${randomUUID()}`;
    writeFileSync(own, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
    try {
      linkSync(own, file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    } finally {
      rmSync(own);
    }
  }
  return readFileSync(file);
}
