import { sql } from 'kysely';
import type { Restore } from '../../shared/cloud/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import type { ServerPlace } from '../website-server/index.ts';

type Parts = Pick<Services, 'database' | 'servers'>;

/** Names a restore of this website that was cut off halfway, or says that this command had brought back all of it. */
const lookFor = (command: string) => `kept=$(cat ~/trellane-restore/under-way 2>/dev/null) &&
[ "$(cat ~/trellane-restore/"$kept"/website)" = "$(pwd -P)" ] && echo closed
grep -qsxF ${command} ~/trellane-restore/replaced-*/done && echo back`;

/** How the website's last restore stands, as long as that is news; nothing where there was none. */
export async function lastRestore(
  { database, servers }: Parts,
  siteId: string,
  place: () => Promise<ServerPlace | string>,
): Promise<Restore | null> {
  const last = await database
    .selectFrom('server_commands')
    .select(['id', 'chat_id', 'begun_at', 'ended_at', 'exit_code', 'putting_back'])
    .where('site_id', '=', siteId)
    .where('brings_back', '=', true)
    // While one is under way, another is refused.
    .orderBy(sql`ended_at is null`, 'desc')
    .orderBy('begun_at', 'desc')
    .limit(1)
    .executeTakeFirst();
  if (!last) return null;
  const known = { chatId: last.chat_id, at: last.begun_at.toISOString() };
  if (!last.ended_at) return { ...known, state: last.putting_back ? 'puttingBack' : 'running' };
  const told = (state: 'back' | 'before') =>
    isOldNews(database, last).then((isOld) => (isOld ? null : { ...known, state }));
  if (last.exit_code === 0) return told('back');
  const server = await place();
  if (typeof server === 'string') throw new Refusal(409, server);
  const { exitCode, stdout } = await servers.run(server, {
    command: lookFor(last.id),
    limit: 15_000,
  });
  if (exitCode === null) throw new Refusal(409, 'The website’s server does not answer.');
  if (stdout.includes('closed')) return { ...known, state: 'closed' };
  return told(stdout.includes('back') ? 'back' : 'before');
}

/** The person has written in its conversation since. */
const isOldNews = async (
  database: Parts['database'],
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

/** Ends a restore that was cut off: the website is as it was before. */
export async function putBack({ servers }: Pick<Parts, 'servers'>, place: ServerPlace | string) {
  if (typeof place === 'string') throw new Refusal(409, place);
  const command = 'TRELLANE_PUTS_BACK=1; bash ~/trellane-restore/put-back';
  const { exitCode, stderr } = await servers.run(place, { command });
  if (exitCode === 0) return;
  console.error('A website could not be put back:', stderr);
  throw new Refusal(
    409,
    'The website could not be put back. Ask your AI in this conversation to bring it back.',
  );
}
