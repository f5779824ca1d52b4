import { randomBytes } from 'node:crypto';
import { hashOf } from '../../shared/hash.ts';
import type { Database } from '../database/index.ts';

const LIFE = 10 * 60_000;

/** Until when somebody may go on with connecting their account. */
export const inAWhile = () => new Date(Date.now() + LIFE);

/** A person begins to connect their account. The answered state alone says on the way whose connection it is. */
export async function beginConnecting(database: Database, userId: string): Promise<string> {
  const state = randomBytes(32).toString('hex');
  await database.deleteFrom('github_authorizations').where('expires_at', '<', new Date()).execute();
  await database
    .insertInto('github_authorizations')
    .values({ state_hash: hashOf(state), user_id: userId, expires_at: inAWhile() })
    .execute();
  return state;
}
