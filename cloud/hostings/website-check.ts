import { sql } from 'kysely';
import type { StepOutcome, Website } from '../../shared/cloud/index.ts';
import { addressIdentity } from '../../shared/website-address.ts';
import { type Database, transaction } from '../database/index.ts';
import { changedElsewhere, notFound } from '../http/refusal.ts';
import type { SavedSignIn } from '../website-server/index.ts';
import { DISABLED } from './known-website.ts';
import { demandSameAccess } from './saved-connection.ts';
import { belongsTo, type Found, type Installation, installed } from './wordpress.ts';

/** A website as it was read before something slow. */
interface Known {
  id: string;
  /** Another one once it has moved. */
  revision: number | null;
}

/** Refuses what was found out about a website that has moved meanwhile. It stays where it is until the transaction ends. */
export async function demandUnmoved(open: Database, { id, revision }: Known) {
  const now = await open
    .selectFrom('site_environments')
    .select('revision')
    .where('site_id', '=', id)
    .forUpdate()
    .executeTakeFirst();
  if ((now?.revision ?? null) !== revision) throw changedElsewhere('website');
}

/** The website of a hosting that is about to be checked. */
export async function websiteToCheck(database: Database, hostingId: string, siteId: string) {
  const site = await database
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['websites.id', 'workspace_id', 'url', 'connection', 'verification'])
    .select(['status', 'revision'])
    .where('websites.id', '=', siteId)
    .where('hosting_id', '=', hostingId)
    .executeTakeFirst();
  if (!site) throw notFound('website');
  return site;
}

type Outcome =
  | {
      verified: ReturnType<typeof installed>;
      /** Where its server wasn't known before. */
      serverId?: string;
    }
  | {
      problem: string;
      /** The address of another WordPress, which lies where the website was. */
      otherAddress?: string;
    };

/** What a look where a website was before says of it. Another website may lie there by now. */
export function foundAgain(
  found: Found,
  folder: Installation,
  site: Pick<Website, 'url' | 'connection' | 'verification' | 'status'>,
): Outcome {
  if ('problem' in found) return found;
  const { address, serverAccess } = site.verification;
  const isKnown = site.status === 'verified' || !address;
  if (!isKnown && addressIdentity(found.home) !== addressIdentity(address)) {
    const problem = belongsTo(found.home);
    return { problem, otherAddress: found.home };
  }
  return {
    verified: installed(found, folder, { ...site, byPassword: serverAccess === 'password' }),
  };
}

/**
 * Keeps how the check has ended. A website that was proven is worked on there from now on. What was seen `by` an access says
 * nothing once that leads elsewhere.
 */
export async function endCheck(
  database: Database,
  site: Known,
  outcome: Outcome,
  by?: SavedSignIn,
): Promise<StepOutcome> {
  const isSaved = await transaction(database, async (open) => {
    // A server that has just refused the access has seen no website.
    if (by && ('verified' in outcome || outcome.otherAddress)) await demandSameAccess(open, by);
    await demandUnmoved(open, site);
    return saveOutcome(open, site.id, outcome);
  });
  if (!isSaved) return { ok: false, error: DISABLED };
  return 'problem' in outcome ? { ok: false, error: outcome.problem } : { ok: true };
}

/** Nobody works there until a person has said that it is the website. */
const stranger = (otherAddress: string) => ({
  status: 'not-connected',
  address_proof: null,
  verification: sql<string>`verification - 'sitePath' || ${JSON.stringify({ otherAddress })}::jsonb`,
});

/** The same in the caller's transaction. Answers false for a website that is disabled by now: it stays so. */
export async function saveOutcome(
  open: Database,
  siteId: string,
  outcome: Outcome,
): Promise<boolean> {
  const isProven = 'verified' in outcome;
  const saved = await open
    .updateTable('websites')
    .set({
      last_check_at: new Date(),
      last_check_error: isProven ? null : outcome.problem,
      ...(isProven ? outcome.verified : outcome.otherAddress && stranger(outcome.otherAddress)),
    })
    .where('id', '=', siteId)
    .where('status', '!=', 'disabled')
    .returning('id')
    .executeTakeFirst();
  if (saved && isProven && outcome.serverId)
    await open
      .updateTable('site_environments')
      .set({ server_id: outcome.serverId })
      .where('site_id', '=', siteId)
      .execute();
  return saved !== undefined;
}
