import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { type Access, readAccess } from './access.ts';

interface Place {
  workspaceId: string;
  siteId: string;
}
/** What somebody's computer carries out, with their login and within reach of their files. */
export interface WorkOfPerson extends Place {
  workerId: string;
}

/** Whether the person may sign in to the server of a website's hosting, where other clients' websites may lie, too. */
async function opensHostingOf(database: Database, { workspaceId, siteId }: Place, userId: string) {
  const access = await readAccess(database, workspaceId, userId);
  const site = await database
    .selectFrom('websites')
    .select('hosting_id')
    .where('id', '=', siteId)
    .executeTakeFirst();
  if (!site || !access) return { opens: false, steers: false };
  return { opens: access.opens(site.hosting_id), steers: access.steers(site.hosting_id) };
}

/** Whether colleagues' computers follow what the person says about all of these websites. */
export async function steersColleagues(
  database: Database,
  { workspaceId, userId, siteIds }: { workspaceId: string; userId: string; siteIds: string[] },
): Promise<boolean> {
  for (const siteId of new Set(siteIds))
    if (!(await opensHostingOf(database, { workspaceId, siteId }, userId)).steers) return false;
  return true;
}

/**
 * Those of the writers whose words the work may follow: its person, who says on their own computer what they like, and
 * whoever may open the website's hosting themselves. Anybody else's words count once one of these has approved them as they
 * stand.
 */
export async function steering(
  database: Database,
  work: WorkOfPerson,
  writers: Iterable<string | null>,
): Promise<ReadonlySet<string | null>> {
  const [may] = await steeringEach(database, [work], writers);
  return may ?? new Set();
}

/** The same for each of several works, with one look at every writer, however many websites there are. */
export async function steeringEach(
  database: Database,
  works: readonly WorkOfPerson[],
  writers: Iterable<string | null>,
): Promise<ReadonlySet<string | null>[]> {
  const all = [...new Set(writers)].filter((writer) => writer !== null);
  // Mostly people's computers follow their own words alone.
  const others = all.filter((writer) => works.some(({ workerId }) => workerId !== writer));
  if (!others.length) return works.map(() => new Set(all));
  const siteIds = works.map(({ siteId }) => siteId);
  const sites = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id'])
    .where('id', 'in', siteIds)
    .execute();
  const hostings = new Map(sites.map(({ id, hosting_id }) => [id, hosting_id]));
  const accesses = new Map<string, Access | undefined>();
  for (const workspaceId of new Set(works.map((work) => work.workspaceId)))
    for (const writer of others)
      accesses.set(workspaceId + writer, await readAccess(database, workspaceId, writer));
  return works.map(({ workspaceId, siteId, workerId }) => {
    const hosting = hostings.get(siteId);
    const isFollowed = (writer: string) =>
      hosting !== undefined && accesses.get(workspaceId + writer)?.steers(hosting);
    return new Set(all.filter((writer) => writer === workerId || isFollowed(writer)));
  });
}

/**
 * Whether all colleagues' agents may follow what the person writes for the whole workspace: they read that wherever they
 * work, with whatever their own people reach.
 */
export const speaksToAll = async (database: Database, workspaceId: string, userId: string) =>
  (await readAccess(database, workspaceId, userId))?.isTrusted === true;

interface Saved {
  /** Whoever saves it, by hand or by their agent. */
  userId: string;
  byAgent?: boolean | undefined;
  /** Whose words it held before, by this very answer. */
  former: string | null;
  /** In the same words. */
  isSame: boolean;
}

/**
 * Whose words a website's settings are that only this person's computers may follow. They are nobody's once somebody who may
 * open its hosting has saved them, and by that approved them as they stand.
 */
export async function wordsOfSaved(
  open: Database,
  place: Place,
  { userId, byAgent, former, isSame }: Saved,
): Promise<string | null> {
  // An agent approves nothing in a person's place.
  if (isSame && (byAgent || !former)) return former;
  return (await opensHostingOf(open, place, userId)).steers ? null : userId;
}

/** Refuses words that the work may not follow. */
export async function demandSteering(database: Database, work: WorkOfPerson, writerId: string) {
  const refusal = await steeringRefusal(database, work, writerId);
  if (refusal) throw refusal;
}

/** Who can tell the work what to do, where the person can't. */
export async function steeringRefusal(
  database: Database,
  work: WorkOfPerson,
  writerId: string,
): Promise<Refusal | undefined> {
  if ((await steering(database, work, [writerId])).has(writerId)) return undefined;
  const { name } = await database
    .selectFrom('users')
    .select('name')
    .where('id', '=', work.workerId)
    .executeTakeFirstOrThrow();
  const { opens } = await opensHostingOf(database, work, writerId);
  if (opens)
    return new Refusal(
      403,
      `This work runs on the computer of ${name}, who alone can tell it what to do until an owner or admin has shared a hosting with you.`,
    );
  return new Refusal(
    403,
    `This work runs on the computer of ${name}. Only ${name} and people who may open this website’s hosting can tell it what to do.`,
  );
}
