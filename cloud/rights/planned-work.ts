import type { Database } from '../database/index.ts';
import { atLeast, readAccess } from './access.ts';

export const PERSON_LEFT =
  'The person whose computer runs this can no longer work on the website. Remove this schedule and make it again.';

interface Plan {
  site_id: string;
  user_id: string | null;
}

/** Planned work is done in the name of whoever planned it, so it ends with their access to the website. Answers which has. */
export async function plansWithoutPerson<Planned extends Plan>(
  database: Database,
  workspaceId: string,
  plans: readonly Planned[],
): Promise<ReadonlySet<Planned>> {
  if (!plans.length) return new Set();
  const sites = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id'])
    .where(
      'id',
      'in',
      plans.map(({ site_id }) => site_id),
    )
    .execute();
  const people = new Set(plans.flatMap(({ user_id }) => user_id ?? []));
  const accesses = new Map(
    await Promise.all(
      [...people].map(async (id) => [id, await readAccess(database, workspaceId, id)] as const),
    ),
  );
  return new Set(
    plans.filter(({ site_id, user_id }) => {
      const access = accesses.get(user_id ?? '');
      const site = sites.find(({ id }) => id === site_id);
      return !access || !site || !atLeast(access.toSite(site), 'operate');
    }),
  );
}
