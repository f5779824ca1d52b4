import {
  constants,
  createDecipheriv,
  generateKeyPair,
  privateDecrypt,
  randomUUID,
} from 'node:crypto';
import { promisify } from 'node:util';
import type {
  CloudwaysApplication,
  CloudwaysGrant,
  SealedToken,
} from '../../../shared/cloud/index.ts';
import { type Database, transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { providerToken, saveProviderToken } from '../provider-token.ts';

/** Long enough for a person to sign in, and within the app's own limit. */
const LIFE = 14 * 60_000;
const HOUR = 60 * 60_000;
/** Cloudways ends the token itself after a day; an hour before that it is used no more. */
const TOKEN_LIFE = 23 * HOUR;
const TAG_BYTES = 16;

export interface Run {
  hostingId: string;
  userId: string;
  runId: string;
}

/** Opens a hand-off for one run. An account that is authorized already needs no browser. */
export async function openHandoff(
  services: Services,
  { hostingId, userId, runId }: Run,
): Promise<CloudwaysGrant | { reuse: true; expiresAt: number }> {
  const { database, secrets } = services;
  const known = await providerToken(services, hostingId);
  const id = randomUUID();
  const expires_at = new Date(Date.now() + LIFE);
  const key = known ? undefined : await newKey();
  await transaction(database, async (open) => {
    // One at a time: a new run takes the place of what an earlier one has left.
    await open.deleteFrom('cloudways_handoffs').where('hosting_id', '=', hostingId).execute();
    await open
      .insertInto('cloudways_handoffs')
      .values({
        run_id: runId,
        id,
        hosting_id: hostingId,
        user_id: userId,
        sealed_key: key ? secrets.seal(key.privateKey) : null,
        expires_at,
        application: 'null',
      })
      .execute();
  });
  if (!key) return { reuse: true, expiresAt: (known?.expiresAt ?? expires_at).getTime() };
  return { id, expiresAt: expires_at.getTime(), publicKey: key.publicKey };
}

async function newKey() {
  const { publicKey, privateKey } = await promisify(generateKeyPair)('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'der' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  return { publicKey: publicKey.toString('base64'), privateKey };
}

/** The hand-off of this very run and person, as long as it lasts. */
export async function handoffOf(database: Database, { hostingId, userId, runId }: Run) {
  const found = await database
    .selectFrom('cloudways_handoffs')
    .selectAll()
    .where('run_id', '=', runId)
    .where('hosting_id', '=', hostingId)
    .where('user_id', '=', userId)
    .where('expires_at', '>', new Date())
    .executeTakeFirst();
  if (!found) throw new Refusal(409, 'This Cloudways setup has ended. Start the connection again.');
  return found;
}

/** Takes the token that the browser has sealed. The key opens nothing a second time. */
export async function receiveToken(services: Services, run: Run, envelope: SealedToken) {
  const { database, secrets } = services;
  const { id, sealed_key } = await handoffOf(database, run);
  const key = sealed_key && secrets.open(sealed_key);
  if (!key || envelope.grantId !== id)
    throw new Refusal(409, 'This authorization was used already. Start the connection again.');
  const token = opened(key, envelope);
  await transaction(database, async (open) => {
    await open
      .updateTable('cloudways_handoffs')
      .set({ sealed_key: null })
      .where('run_id', '=', run.runId)
      .execute();
    const expiresAt = new Date(Date.now() + TOKEN_LIFE);
    await saveProviderToken({ database: open, secrets }, run.hostingId, token, expiresAt);
  });
}

function opened(privateKey: string, { wrappedKey, nonce, ciphertext }: SealedToken): string {
  try {
    const key = privateDecrypt(
      { key: privateKey, padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: 'sha256' },
      Buffer.from(wrappedKey, 'base64'),
    );
    const bytes = Buffer.from(ciphertext, 'base64');
    const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(nonce, 'base64'));
    decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
    return (
      decipher.update(bytes.subarray(0, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
    );
  } catch {
    throw new Refusal(400, 'The authorization could not be opened. Start the connection again.');
  }
}

export const saveApplication = (
  database: Database,
  runId: string,
  application: CloudwaysApplication,
) =>
  database
    .updateTable('cloudways_handoffs')
    .set({ application: JSON.stringify(application) })
    .where('run_id', '=', runId)
    .execute();

/** Ends a hand-off, also one that never began. The account stays authorized. */
export const cancelHandoff = (database: Database, { hostingId, userId, runId }: Run) =>
  database
    .deleteFrom('cloudways_handoffs')
    .where('run_id', '=', runId)
    .where('hosting_id', '=', hostingId)
    .where('user_id', '=', userId)
    .execute();
