import { sql } from 'kysely';
import { fewAtATime } from '../../base/few-at-a-time.ts';
import { type KeyState, keyState } from '../../base/records.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { LOGIN_LOST, NothingStarted } from '../../website-server/index.ts';
import { failed, problemOf } from './on-server.ts';
import { inItsTurn, type KeyOutcome, soon } from './outcome.ts';
import { placeOf } from './place.ts';
import { doubt, NEXT_LOOK, savedKey, saveKey } from './saved.ts';
import { closeOrUndo } from './withdrawal.ts';

const NO_LOGIN = 'This website has no server login of its own.';
const DOUBTED =
  'Something else may have come to its server, so Trellane looks again what this key opens.';
const CLOSED = 'Until it knows, this key lets in nobody who has access to this website alone.';
const GOES_ON =
  'Work goes on by this key, which lets in nobody who has access to this website alone.';
const STILL_LOOKING =
  'Trellane is still looking whether this website’s own key opens no other one. Try again in a minute.';
const TOO_WIDE = 'This website’s own key opens more than the website, so nothing was shared.';

/**
 * Judges a website's own login by what the server shows now. It signs in, places nothing and takes nothing away: one that
 * was refused or opened more before counts again if it works. Where it opens more than the website, or nothing can be seen,
 * it lets in nobody who has the website alone.
 */
export const lookAgain = (services: Services, siteId: string): Promise<KeyOutcome> =>
  inItsTurn(services.database, siteId, () => looked(services, siteId));

async function looked(services: Services, siteId: string): Promise<KeyOutcome> {
  const known = await savedKey(services, siteId);
  if (known?.isLost) return doubt(services.database, siteId, failed(LOGIN_LOST));
  if (!known?.login) return failed(NO_LOGIN);
  const { login } = known;
  try {
    const place = await placeOf(services, siteId);
    const problem = await problemOf(services, place, login);
    if (problem?.state === 'failed') return doubt(services.database, siteId, problem);
    if (problem) return closeOrUndo(services, siteId, place, { ...known, login }, problem);
    await saveKey(services, siteId, place, { state: 'verified', login });
    return { state: 'verified' };
  } catch (error) {
    // The hosting's access does not work, or the website has just moved. Neither says anything of the login.
    if (error instanceof Refusal || error instanceof NothingStarted)
      return doubt(services.database, siteId, failed(error.message), { isNew: false });
    throw error;
  }
}

/** Looks at the logins whose servers have changed, and once more at those of which nothing could be seen. */
export async function lookAtDoubted(services: Services): Promise<void> {
  const doubted = await services.database
    .updateTable('website_keys')
    .set({ look_again_at: NEXT_LOOK })
    .where('state', '=', 'verified')
    .where('look_again_at', '<=', sql<Date>`now()`)
    .returning(['site_id', sql<string>`split_part(place_of_website(site_id), ' ', 1)`.as('server')])
    .execute();
  const look = ({ site_id }: { site_id: string }) =>
    lookAgain(services, site_id).catch((error) =>
      console.error(`The own login of website ${site_id} could not be looked at.`, error),
    );
  const servers = new Set(doubted.map(({ server }) => server));
  await Promise.all(
    [...servers].map((server) =>
      fewAtATime(
        doubted.filter((key) => key.server === server),
        look,
      ),
    ),
  );
}

/** For whoever is about to share one website: refuses where its login opens others, too, or nobody can tell now. */
export async function judgeAnew(services: Services, siteId: string): Promise<void> {
  const known = await savedKey(services, siteId);
  if (!known?.login && !known?.isLost) return;
  const outcome = await soon(lookAgain(services, siteId));
  if (outcome.state === 'checking') throw new Refusal(409, STILL_LOOKING);
  if (outcome.state === 'not-isolated') throw new Refusal(409, `${TOO_WIDE} ${outcome.reason}`);
  if (outcome.state === 'failed')
    throw new Refusal(
      409,
      `Trellane could not look whether this website’s own key opens no other one, so nothing was shared. ${outcome.reason}`,
    );
}

/** Why a login counts as it does. Only who opens the hosting reads which folders there are open to it. */
export function reasonOfKey(
  { reason, reaches, ...key }: KeyState & Record<'reason' | 'reaches', string | null>,
  opensHosting: boolean,
) {
  if (key.state === 'verified' && keyState(key) !== 'verified')
    return `${reason ?? DOUBTED} ${CLOSED}`;
  if (!reaches || !opensHosting) return reason;
  const cure = `Have an agent close ${reaches} to the server’s other accounts, and look at a page there afterwards.`;
  return `${reason} ${cure}`;
}

/** That work goes on by one that opens more than its website. */
export const reachOfKey = ({ state }: KeyState) => (state === 'too-wide' ? GOES_ON : undefined);
