import type { AnswerOf, deliverySetupRequests } from '../../shared/cloud/index.ts';
import { stagingRoute } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { takenBy, websitesIn } from '../hostings/index.ts';
import { changedElsewhere, Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import { type Access, demandWork } from '../rights/index.ts';
import { serverOf } from '../website-server/index.ts';
import { demandSeparate } from './separation.ts';
import type { Setup } from './setups.ts';

/** An agent prepares a staging website at one go, and asks again for the next. */
const GRANTED = 60 * 60_000;
const IS_LIVE = 'This website has a staging website of its own. Choose another one.';
const TAKEN = 'This staging website belongs to another website.';

interface Candidate {
  siteId: string;
  /** Of its place, as the agent has read it. */
  environmentRevision?: number;
}

/** Refuses whatever can't be the staging website of this setup. It gives nobody a right that they lack. */
export async function demandStaging(
  services: Services,
  access: Access,
  { site_id, target }: Pick<Setup, 'site_id' | 'target'>,
  { siteId, environmentRevision }: Candidate,
): Promise<void> {
  const { database } = services;
  if (!stagingRoute(target.mode))
    throw new Refusal(409, 'This workflow setup does not use staging.');
  if (siteId === site_id)
    throw new Refusal(409, 'The live website can’t be its own staging website.');
  const { revision } = await availableStaging(database, access, { live: site_id, siteId });
  if (environmentRevision && revision !== environmentRevision)
    throw changedElsewhere('staging website');
  await Promise.all([
    demandSeparate(services, site_id, siteId),
    demandOwnFolder(services, access.workspaceId, siteId),
  ]);
}

/** Refuses what is somebody's live website, or another one's staging website, before any person is asked about it. */
export async function availableStaging(
  database: Database,
  access: Access,
  { live, siteId }: { live: string; siteId: string },
) {
  await demandWork(database, access, siteId);
  const staging = await placeOf(database, siteId);
  if (staging.environment === 'production')
    throw new Refusal(
      409,
      'This website is marked as a live website. Change that in its settings before using it as staging.',
    );
  if (await stagingOf(database, siteId)) throw new Refusal(409, IS_LIVE);
  const { production_site_id: production } = staging;
  if (production && production !== live && !staging.staging_detached_at)
    throw new Refusal(409, TAKEN);
  return staging;
}

/** A neighbour's live website, under a second name, is nobody's staging website. */
async function demandOwnFolder(services: Services, workspaceId: string, siteId: string) {
  const place = await serverOf(services, siteId);
  if (!place) return;
  const folder = { workspaceId, sitePath: place.folder };
  const taken = takenBy(await websitesIn(services, place.signIn, folder), siteId);
  if (taken) throw new Refusal(409, taken);
}

const placeOf = (database: Database, siteId: string) =>
  database
    .selectFrom('websites')
    .leftJoin('site_environments', 'site_id', 'websites.id')
    .select(['environment', 'revision', 'production_site_id', 'staging_detached_at'])
    .where('websites.id', '=', siteId)
    .executeTakeFirstOrThrow();

/** What an agent is told of a staging website that passed the checks. The person's own rights open it. */
export const openedStaging = (
  workspaceId: string,
  siteId: string,
): Sendable<AnswerOf<typeof deliverySetupRequests.openStaging>> => ({
  workspaceId,
  siteId,
  ready: false,
  expiresAt: new Date(Date.now() + GRANTED),
  isolated: true,
  note: 'Its folder and database are its own. Mail, payments, scheduled jobs and private access remain to be checked before the route is ready.',
});

/** The staging website that belongs to a live one. */
export const stagingOf = (database: Database, productionId: string) =>
  database
    .selectFrom('websites')
    .select(['id', 'name'])
    .where('production_site_id', '=', productionId)
    .where('staging_detached_at', 'is', null)
    .executeTakeFirst();

/** Makes this the one staging website of a live one. A former one stays in the workspace, on its own. */
export async function linkStaging(open: Database, productionId: string, stagingId: string) {
  await open
    .updateTable('websites')
    .set({ staging_detached_at: new Date() })
    .where('production_site_id', '=', productionId)
    .where('id', '!=', stagingId)
    .where('staging_detached_at', 'is', null)
    .execute();
  const linked = await open
    .updateTable('websites')
    .set({ production_site_id: productionId, staging_detached_at: null })
    .where('id', '=', stagingId)
    .where((site) =>
      site.or([
        site('production_site_id', 'is', null),
        site('production_site_id', '=', productionId),
        site('staging_detached_at', 'is not', null),
      ]),
    )
    .returning('id')
    .executeTakeFirst();
  // Another live website may have taken it since it was checked.
  if (!linked) throw new Refusal(409, TAKEN);
  await open
    .updateTable('site_environments')
    .set((row) => ({ environment: 'staging', revision: row('revision', '+', 1) }))
    .where('site_id', '=', stagingId)
    .where('environment', '!=', 'staging')
    .execute();
}
