import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Keeps what the database must not give away: a copy of it alone opens no server. */
export interface Secrets {
  seal(text: string): string;
  /** Nothing where the key that sealed it is not here. */
  open(sealed: string): string | undefined;
}

const ALGORITHM = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The key lies in a file that only the service's own account can read; a new service makes it. */
export const secretsWithKeyIn = (file: string): Secrets => secretsWith([keyIn(file)]);

/** The keys come from a setting, in Base64 and with commas between. The first one seals, and each opens what it has sealed. */
export function secretsWithKeys(text: string): Secrets {
  const keys = text.split(',').map((key) => Buffer.from(key, 'base64'));
  if (keys.some(({ length }) => length !== KEY_BYTES))
    throw new Error(
      `Each key in TRELLANE_SERVER_KEY must have ${KEY_BYTES} bytes, in Base64. Commas stand between them.`,
    );
  return secretsWith(keys);
}

function secretsWith(keys: readonly Buffer[]): Secrets {
  const [key = Buffer.alloc(0)] = keys;
  return {
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(ALGORITHM, key, nonce);
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), content]).toString('base64');
    },
    open(sealed) {
      const bytes = Buffer.from(sealed, 'base64');
      for (const key of keys) {
        const text = openedWith(key, bytes);
        if (text !== undefined) return text;
      }
      return undefined;
    },
  };
}

function openedWith(key: Buffer, bytes: Buffer): string | undefined {
  const content = NONCE_BYTES + TAG_BYTES;
  const decipher = createDecipheriv(ALGORITHM, key, bytes.subarray(0, NONCE_BYTES));
  decipher.setAuthTag(bytes.subarray(NONCE_BYTES, content));
  const text = decipher.update(bytes.subarray(content), undefined, 'utf8');
  try {
    return text + decipher.final('utf8');
  } catch {
    return undefined;
  }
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
