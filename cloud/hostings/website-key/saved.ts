import { sql } from 'kysely';
import { WORKING_KEYS } from '../../base/records.ts';
import { type Database, transaction } from '../../database/index.ts';
import { changedElsewhere } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { demandUnmoved } from '../website-check.ts';
import type { Problem, SiteLogin, SitePlace } from './on-server.ts';

type Keeping = Pick<Services, 'database' | 'secrets'>;

export interface SavedKey {
  state: string;
  /** Another one for another key. */
  revision: number;
  /** Nothing when the website works through its hosting's access for good, or the login can't be opened any more. */
  login: SiteLogin | undefined;
  /** It works by a login of its own that can't be opened any more. */
  isLost?: boolean;
}

export async function savedKey(
  { database, secrets }: Keeping,
  siteId: string,
): Promise<SavedKey | undefined> {
  const row = await database
    .selectFrom('website_keys')
    .selectAll()
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  if (!row) return undefined;
  const { state, revision, username, public_key: publicKey, sealed } = row;
  const privateKey = sealed && secrets.open(sealed);
  const login =
    username && publicKey && privateKey ? { username, publicKey, privateKey } : undefined;
  return {
    state,
    revision,
    login,
    isLost: WORKING_KEYS.includes(state) && Boolean(sealed) && !login,
  };
}

interface SavedState extends Partial<Pick<Problem, 'reason' | 'reaches'>> {
  state: string;
  login?: SiteLogin;
}

/** Refuses for a website that has left the place where the key was looked at. */
export async function saveKey(
  { database, secrets }: Keeping,
  siteId: string,
  { revision: placeRevision, folder, lookAgainAt }: SitePlace,
  { state, reason, reaches, login }: SavedState,
): Promise<SavedKey> {
  const values = {
    state,
    reason: reason ?? null,
    reaches: reaches ?? null,
    checked_at: state === 'checking' ? null : new Date(),
    username: login?.username ?? null,
    public_key: login?.publicKey ?? null,
    sealed: login ? secrets.seal(login.privateKey) : null,
  };
  const { revision } = await transaction(database, async (open) => {
    await demandUnmoved(open, { id: siteId, revision: placeRevision });
    const { verification } = await open
      .selectFrom('websites')
      .select('verification')
      .where('id', '=', siteId)
      .executeTakeFirstOrThrow();
    if (verification.sitePath !== folder) throw changedElsewhere('website');
    return open
      .insertInto('website_keys')
      .values({ site_id: siteId, ...values })
      .onConflict((conflict) =>
        conflict.column('site_id').doUpdateSet((row) => ({
          ...values,
          // Something else may have come to the server since the look began.
          look_again_at: sql`nullif(website_keys.look_again_at, ${lookAgainAt})`,
          revision:
            state === 'checking'
              ? row('website_keys.revision', '+', 1)
              : row.ref('website_keys.revision'),
        })),
      )
      .returning('revision')
      .executeTakeFirstOrThrow();
  });
  return { state, revision, login };
}

export const NEXT_LOOK = sql<Date>`now() + interval '5 minutes'`;

/** Until a look has shown otherwise, the login lets in nobody who has the website alone. */
export async function doubt(
  database: Database,
  siteId: string,
  problem: Problem,
  { isNew } = { isNew: true },
): Promise<Problem> {
  await database
    .updateTable('website_keys')
    .set({ look_again_at: NEXT_LOOK, reason: problem.reason })
    .where('site_id', '=', siteId)
    .where('state', '=', 'verified')
    .$if(!isNew, (key) => key.where('look_again_at', 'is not', null))
    .execute();
  return problem;
}
