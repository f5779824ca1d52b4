import type { Database } from '../database/index.ts';
import { atLeast, readAccess } from './access.ts';

export const PERSON_LEFT =
  'The person whose computer runs this can no longer work on the website. Remove this schedule and make it again.';

interface Plan {
  site_id: string;
  /** The other one of a live website and its staging website, where the work concerns both. */
  other_site_id?: string | null;
  user_id: string | null;
}

const sitesOf = ({ site_id, other_site_id }: Plan) =>
  other_site_id ? [site_id, other_site_id] : [site_id];

/**
 * Work that was begun or ordered ends when one of its websites is disabled, and with its person's access to any of them.
 * Answers which has.
 */
export async function workWithoutAccess<Work extends Plan>(
  database: Database,
  workspaceId: string,
  works: readonly Work[],
): Promise<ReadonlySet<Work>> {
  const withoutPerson = await plansWithoutPerson(database, workspaceId, works);
  const disabled = await database
    .selectFrom('websites')
    .select('id')
    .where('workspace_id', '=', workspaceId)
    .where('status', '=', 'disabled')
    .execute();
  const isDisabled = (site: string) => disabled.some(({ id }) => id === site);
  return new Set(works.filter((work) => withoutPerson.has(work) || sitesOf(work).some(isDisabled)));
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
    .where('id', 'in', plans.flatMap(sitesOf))
    .execute();
  const people = new Set(plans.flatMap(({ user_id }) => user_id ?? []));
  const accesses = new Map(
    await Promise.all(
      [...people].map(async (id) => [id, await readAccess(database, workspaceId, id)] as const),
    ),
  );
  return new Set(
    plans.filter((plan) => {
      const access = accesses.get(plan.user_id ?? '');
      return !sitesOf(plan).every((id) => {
        const site = sites.find((one) => one.id === id);
        return access && site && atLeast(access.toSite(site), 'operate');
      });
    }),
  );
}
