import { sql } from 'kysely';
import { WORKING_KEYS } from '../../base/records.ts';
import type { Services } from '../../http/route.ts';
import { LOGIN_NOT_LET_IN } from '../../website-server/index.ts';
import { keep, type Problem, type SiteLogin, type SitePlace, takeBack } from './on-server.ts';
import { doubt, saveKey } from './saved.ts';

type Parts = Pick<Services, 'database' | 'secrets' | 'servers'>;

/** The last time is six days later. */
const MOST_REFUSALS = 13;

/** Its website leaves. The key is taken from the server once nothing runs there with it, also after a restart. */
export async function leaveKey(
  services: Parts,
  key: { place: SitePlace; login: SiteLogin },
  running: string[],
) {
  await services.database
    .insertInto('keys_to_withdraw')
    .values({ sealed: services.secrets.seal(JSON.stringify(key)), commands: running })
    .execute();
  await services.servers.untilEnded(running);
  await withdrawKeys(services);
}

export async function withdrawKeys(services: Parts) {
  const { database, secrets } = services;
  const free = await database
    .selectFrom('keys_to_withdraw')
    .select(['id', 'sealed', 'refusals'])
    .where(sql<boolean>`created_at + (2 ^ refusals - 1) * interval '1 minute' <= now()`)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('server_commands')
            .select('server_commands.id')
            .where('server_commands.id', '=', sql<string>`any(commands)`)
            .where('ended_at', 'is', null),
        ),
      ),
    )
    .execute();
  for (const { id, sealed, refusals } of free) {
    const text = secrets.open(sealed);
    const { place, login } = text ? JSON.parse(text) : {};
    // It can be opened again once the server key that has sealed it is back.
    const left = !text || (await takeBack(services, place, login).catch(String));
    if (left && (!text || refusals < MOST_REFUSALS)) {
      const again = { refusals: refusals + 1 };
      await database.updateTable('keys_to_withdraw').set(again).where('id', '=', id).execute();
      continue;
    }
    if (left)
      console.error(
        `The former key of ${place.address} stays on ${place.signIn.hostname}, for ${login.username}. Remove it there: ${login.publicKey}`,
        left,
      );
    await database.deleteFrom('keys_to_withdraw').where('id', '=', id).execute();
  }
}

/**
 * What becomes of a login that reaches more than its website, or that can't be looked at. A new one is taken back. One that
 * has worked stays, as what is in its way may pass: until then it lets in nobody who has the website alone, and whoever opens
 * the hosting works by it as long as it lets them in.
 */
export async function closeOrUndo(
  services: Services,
  siteId: string,
  place: SitePlace,
  { state, login }: { state: string; login: SiteLogin },
  found: Problem,
): Promise<Problem> {
  if (![...WORKING_KEYS, 'failed'].includes(state))
    return undo(services, siteId, place, login, found);
  await keep(services, place, login);
  const isAway = state === 'failed' || found.reason === LOGIN_NOT_LET_IN;
  if (!isAway && found.state === 'failed') return doubt(services.database, siteId, found);
  await saveKey(services, siteId, place, {
    ...found,
    state: isAway ? 'failed' : 'too-wide',
    login,
  });
  services.servers.endLapsed();
  return found;
}

/** Leaves the server as it was before, and keeps why. Nobody comes in by the login while that takes its time. */
export async function undo(
  services: Services,
  siteId: string,
  place: SitePlace,
  login: SiteLogin,
  found: Problem,
): Promise<Problem> {
  const { reason } = await doubt(services.database, siteId, found);
  const left = await takeBack(services, place, login);
  const leftBehind = `Its key may still be on the server, in the line that ends with trellane-site:${siteId}.`;
  const problem = { ...found, reason: left ? `${reason} ${leftBehind}` : reason };
  await saveKey(services, siteId, place, problem);
  // Whoever has this website alone worked by it.
  services.servers.endLapsed();
  return problem;
}
