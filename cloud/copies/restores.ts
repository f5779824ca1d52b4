import { sql } from 'kysely';
import type { ClosedWebsite, Restore } from '../../shared/cloud/index.ts';
import { type Database, isSamePlace } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { type Access, visibleSites } from '../rights/index.ts';
import { closing } from '../website-server/index.ts';

/** How the website's last restore stands, as long as that is news; nothing where there was none. */
export async function lastRestore(database: Database, siteId: string): Promise<Restore | null> {
  const last = await database
    .selectFrom('server_commands')
    .select(['chat_id', 'begun_at', 'ended_at', 'exit_code', 'putting_back', 'website_state'])
    .where('site_id', '=', siteId)
    .where('brings_back', '=', true)
    // While one is under way, another is refused.
    .orderBy(sql`ended_at is null`, 'desc')
    .orderBy('begun_at', 'desc')
    .limit(1)
    .executeTakeFirst();
  if (!last) return null;
  const known = {
    chatId: last.chat_id,
    at: last.begun_at.toISOString(),
    isUntold: last.exit_code !== 0,
  };
  switch (last.website_state) {
    case 'back':
    case 'before':
    case 'shut':
      return (await isOldNews(database, last)) ? null : { ...known, state: last.website_state };
    case 'untouched':
      return (await isOldNews(database, last)) ? null : { ...known, state: 'before' };
    case 'closed':
    case 'full':
      return { ...known, state: 'closed' };
    case 'puttingBack':
      return { ...known, state: 'puttingBack' };
    default:
      return { ...known, state: last.putting_back ? 'puttingBack' : 'running' };
  }
}

/** The person has written in its conversation since. */
const isOldNews = async (
  database: Database,
  { chat_id, begun_at }: { chat_id: string | null; begun_at: Date },
): Promise<boolean> =>
  (await database
    .selectFrom('messages')
    .select('id')
    .where('chat_id', '=', chat_id)
    .where('role', '=', 'user')
    .where('created_at', '>', begun_at)
    .limit(1)
    .executeTakeFirst()) !== undefined;

/** The websites that a restore keeps closed, as far as the person sees them. Another workspace may have begun it. */
export async function closedByRestore(
  database: Database,
  access: Access,
): Promise<ClosedWebsite[]> {
  const visible = await visibleSites(database, access);
  if (!visible.length) return [];
  const websites = await closing(database)
    .innerJoin('websites', (join) =>
      join.on(isSamePlace(sql.ref('server_commands.site_id'), sql.ref('websites.id'))),
    )
    .select(['websites.id', 'website_state'])
    .where('websites.id', 'in', visible)
    .execute();
  return websites.map(({ id, website_state }) => ({
    id,
    isCutOff: website_state !== 'underWay',
    isStuck: website_state === 'closed' || website_state === 'full',
    isDiskFull: website_state === 'full',
  }));
}

/** Ends a restore that was cut off, where that has failed by itself: the website is as it was before, or will be soon. */
export async function putBack(
  { database, servers }: Pick<Services, 'database' | 'servers'>,
  siteId: string,
) {
  await servers.putBack(siteId);
  const closed = await closing(database)
    .select('website_state')
    .where(isSamePlace(sql.ref('server_commands.site_id'), siteId))
    .where('website_state', 'in', ['closed', 'full'])
    .executeTakeFirst();
  if (closed?.website_state === 'full')
    throw new Refusal(
      409,
      'The disk of the website’s server is full. Make room there, and the website opens by itself.',
    );
  if (closed)
    throw new Refusal(
      409,
      'The website could not be put back. Ask your AI in this conversation to bring it back.',
    );
}
