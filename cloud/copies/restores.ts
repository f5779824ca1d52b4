import { sql } from 'kysely';
import type { Restore } from '../../shared/cloud/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import type { ServerPlace } from '../website-server/index.ts';

type Parts = Pick<Services, 'database' | 'servers'>;

/**
 * Says whether a restore of this website was cut off halfway, and whether it is put back at this moment, or that this
 * command had brought back all of it.
 */
const lookFor = (command: string) => `kept=$(cat ~/trellane-restore/under-way 2>/dev/null) &&
[ "$(cat ~/trellane-restore/"$kept"/website)" = "$(pwd -P)" ] &&
{ flock -n ~/trellane-restore/putting-back true && echo closed || echo puttingBack; }
if grep -qsxF ${command} ~/trellane-restore/replaced-*/done; then echo back; elif [ -f .maintenance ]; then echo shut; fi`;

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
  const known = {
    chatId: last.chat_id,
    at: last.begun_at.toISOString(),
    isUntold: last.exit_code !== 0,
  };
  if (!last.ended_at) return { ...known, state: last.putting_back ? 'puttingBack' : 'running' };
  const told = (state: 'back' | 'before' | 'shut') =>
    isOldNews(database, last).then((isOld) => (isOld ? null : { ...known, state }));
  if (last.exit_code === 0) return told('back');
  const server = await place();
  if (typeof server === 'string') throw new Refusal(409, server);
  const { exitCode, stdout } = await servers.run(server, {
    command: lookFor(last.id),
    limit: 15_000,
  });
  if (exitCode === null) throw new Refusal(409, 'The website’s server does not answer.');
  for (const state of ['closed', 'puttingBack'] as const)
    if (stdout.includes(state)) return { ...known, state };
  return told((['back', 'shut'] as const).find((state) => stdout.includes(state)) ?? 'before');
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

/** It goes on by itself where it takes longer than anybody waits for an answer. */
const PUT_BACK = `cd ~/trellane-restore || exit
flock putting-back bash put-back </dev/null >put-back.log 2>&1 &
for second in $(seq 45); do
  kill -0 $! 2>/dev/null || { wait $! && exit; cat put-back.log >&2; exit 1; }
  sleep 1
done`;

/** Ends a restore that was cut off: the website is as it was before, or will be soon. */
export async function putBack({ servers }: Pick<Parts, 'servers'>, place: ServerPlace | string) {
  if (typeof place === 'string') throw new Refusal(409, place);
  const { exitCode, stderr } = await servers.run(place, { command: PUT_BACK });
  if (exitCode === 0) return;
  console.error('A website could not be put back:', stderr);
  throw new Refusal(
    409,
    'The website could not be put back. Ask your AI in this conversation to bring it back.',
  );
}
