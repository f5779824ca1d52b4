import { createHash, type KeyObject, sign, verify } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';

const SIGNER = 'Contents/_CodeSignature.signer';
const SEAL = 'Contents/_CodeSignature.seal';

/** Every file by its name and content, but for the signature itself. */
function contentOf(bundle: string): Buffer {
  const hash = createHash('sha256');
  const files = readdirSync(bundle, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(bundle, join(entry.parentPath, entry.name)))
    .filter((name) => name !== SEAL)
    .sort();
  for (const name of files) {
    const content = createHash('sha256')
      .update(readFileSync(join(bundle, name)))
      .digest('hex');
    hash.update(`${name}\0${content}\n`);
  }
  return hash.digest();
}

export function signBundle(bundle: string, key: KeyObject, signer: KeyObject) {
  writeFileSync(join(bundle, SIGNER), signer.export({ type: 'spki', format: 'pem' }));
  writeFileSync(join(bundle, SEAL), sign(null, contentOf(bundle), key));
}

/** Whether a package is whole, and signed by whoever has signed the app that runs. */
export function isSignedLike(running: string, bundle: string): boolean {
  try {
    const signer = readFileSync(join(running, SIGNER));
    return verify(null, contentOf(bundle), signer, readFileSync(join(bundle, SEAL)));
  } catch {
    return false;
  }
}
