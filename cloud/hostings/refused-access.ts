import { setTimeout as pause } from 'node:timers/promises';
import { transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { type AccessPlace, accessOf, isRefused } from '../website-server/index.ts';
import { signInAgain } from './connection.ts';
import { accessAt } from './saved-access.ts';
import { changeConnection } from './saved-connection.ts';
import { verifyServerKey } from './server-keys.ts';
import { lookAgain } from './website-key/index.ts';

/** A round comes at the same time each day, give or take. */
const ALMOST_A_DAY = 20 * 3_600_000;
/** So often a website's own login is looked at, for people and for rounds. */
const [TEN_MINUTES, AN_HOUR] = [600_000, 3_600_000];
/** Work waits so long for it. The rest goes on, for the next one. */
const PATIENCE = 8000;

/** Who begins something on a website: a person, one who has that website alone, or a schedule or Auto-run. */
type Beginner = 'person' | 'guest' | 'round';

/**
 * Tries once more what a website's server has only refused: the access that it may share, then its own login. Nothing but a
 * sign-in with the same key at the same server happens there. The access is tried for people each time, or once an hour
 * where their work goes on without it, and for rounds once a day.
 */
export function tryRefused(services: Services, siteId: string, by: Beginner): Promise<unknown> {
  const work = tried(services, siteId, by).catch((error) => {
    // Whoever goes on there reads why, too.
    if (!(error instanceof Refusal))
      console.error(`The access to website ${siteId} could not be tried again.`, error);
  });
  return Promise.race([work, pause(PATIENCE, undefined, { ref: false })]);
}

async function tried(services: Services, siteId: string, by: Beginner) {
  const refused = await accessOf(services, siteId, { evenRefused: true });
  if (!refused) return;
  const { savedAt } = refused.signIn;
  // Work by a login of the website's own waits for no other.
  const forPeople = (await isRefused(services, siteId)) ? 0 : AN_HOUR;
  const since = new Date(Date.now() - (by === 'round' ? ALMOST_A_DAY : forPeople));
  if (!(await accessOf(services, siteId)) && (await isDue(services, savedAt, since))) {
    const { hostingId, serverId } = savedAt;
    if (serverId) await verifyServerKey(services, hostingId, { serverId });
    else await signInAgain(services, hostingId);
  }
  const key = await services.database
    .updateTable('website_keys')
    .set({ checked_at: new Date() })
    .where('site_id', '=', siteId)
    // One that opens more keeps only guests from their work.
    .where('state', 'in', by === 'person' ? ['failed'] : ['failed', 'too-wide'])
    .where('sealed', 'is not', null)
    .where('checked_at', '<=', new Date(Date.now() - (by === 'round' ? AN_HOUR : TEN_MINUTES)))
    .returning('site_id')
    .executeTakeFirst();
  if (key) await lookAgain(services, siteId);
}

/** Notes the try, so that the rounds of the hosting's other websites make none beside it. */
const isDue = ({ database }: Services, place: AccessPlace, since: Date) =>
  transaction(database, async (open) => {
    let isIt = false;
    await changeConnection(open, place.hostingId, (connection) => {
      const access = accessAt(connection, place);
      isIt = !access?.verifiedAt && Date.parse(access?.triedAt ?? '') <= +since;
      if (isIt && access) access.triedAt = new Date().toISOString();
      return connection;
    });
    return isIt;
  });
