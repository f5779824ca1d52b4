import { createHmac, timingSafeEqual } from 'node:crypto';
import { parse } from 'hono/utils/cookie';
import type { User } from '../../shared/cloud/index.ts';
import { type Database, together } from '../database/index.ts';

const DAY = 24 * 60 * 60_000;
const SESSION_LIFE = 30 * DAY;

/** A session lives for so long after its last use. */
export const sessionEnd = () => new Date(Date.now() + SESSION_LIFE);

/** The person of the session whose cookie this is. Every request asks, so this takes a fraction of the library's own way. */
export async function personOf(
  database: Database,
  cookies: string,
  cookie: { name: string; secret: string },
): Promise<User | null> {
  const token = signedText(parse(cookies, cookie.name)[cookie.name] ?? '', cookie.secret);
  if (!token) return null;
  const { people } = await together(database, {
    people: database
      .selectFrom('sessions')
      .innerJoin('users', 'users.id', 'user_id')
      .select(['users.id', 'email', 'name', 'expires_at'])
      .where('token', '=', token)
      .where('expires_at', '>', new Date()),
  });
  const [found] = people;
  if (!found) return null;
  const { expires_at, ...person } = found;
  await noteUse(database, token, new Date(expires_at));
  return person;
}

/** Once a day is enough, and nobody's request fails by it. */
async function noteUse(database: Database, token: string, end: Date) {
  const next = sessionEnd();
  if (+next - +end < DAY) return;
  await database
    .updateTable('sessions')
    .set({ expires_at: next })
    .where('token', '=', token)
    .where('expires_at', '<=', new Date(+next - DAY))
    .execute()
    .catch((error) => console.error('The use of a session could not be noted:', error));
}

/** What stands before the signature, if that is ours. */
function signedText(value: string, secret: string): string | undefined {
  const end = value.lastIndexOf('.');
  const text = value.slice(0, Math.max(end, 0));
  const given = Buffer.from(value.slice(end + 1));
  const wanted = Buffer.from(createHmac('sha256', secret).update(text).digest('base64'));
  return given.length === wanted.length && timingSafeEqual(given, wanted) ? text : undefined;
}
