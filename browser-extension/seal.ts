import { Refusal } from './refusal.ts';

const base64 = (bytes: ArrayBuffer | Uint8Array) =>
  btoa(String.fromCharCode(...new Uint8Array(bytes)));
const bytesOf = (text: string) => Uint8Array.from(atob(text), (sign) => sign.charCodeAt(0));

/** Closes a secret so that only whoever has given the key can open it, and nobody on the way. */
export async function seal(secret: string, handoff: unknown) {
  const { id, publicKey, expiresAt } = Object(handoff) as Record<string, unknown>;
  if (typeof publicKey !== 'string' || !(Number(expiresAt) > Date.now())) throw new Refusal();
  const { subtle } = crypto;
  const recipient = await subtle.importKey(
    'spki',
    bytesOf(publicKey),
    { name: 'RSA-OAEP', hash: 'SHA-256' },
    false,
    ['encrypt'],
  );
  const key = crypto.getRandomValues(new Uint8Array(32));
  const nonce = crypto.getRandomValues(new Uint8Array(12));
  const cipher = await subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt']);
  return {
    version: 1,
    grantId: id,
    wrappedKey: base64(await subtle.encrypt({ name: 'RSA-OAEP' }, recipient, key)),
    nonce: base64(nonce),
    ciphertext: base64(
      await subtle.encrypt(
        { name: 'AES-GCM', iv: nonce },
        cipher,
        new TextEncoder().encode(secret),
      ),
    ),
  };
}
