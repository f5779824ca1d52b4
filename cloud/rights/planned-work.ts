import type { RunnerPolicy } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { atLeast, readAccess } from './access.ts';

export const PERSON_LEFT =
  'The person whose computer runs this can no longer work on the website. Remove this schedule and make it again.';

export const RUNNERS_LEFT =
  'Everybody whose computer ran this agent has lost access to the website. Choose in its settings who runs it from now on.';

interface Plan {
  site_id: string;
  /** The other one of a live website and its staging website, where the work concerns both. */
  other_site_id?: string | null;
  user_id: string | null;
  /** Of an agent's schedule: any of them may do the work. */
  runner_policy?: RunnerPolicy | null;
}

const peopleOf = ({ user_id, runner_policy }: Plan) =>
  runner_policy?.runners.map(({ userId }) => userId) ?? (user_id ? [user_id] : []);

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

/**
 * Planned work is done in the name of whoever planned it, so it ends with their access to the website, or with their
 * right to `edit` where it needs that. Answers which has.
 */
export async function plansWithoutPerson<Planned extends Plan>(
  database: Database,
  workspaceId: string,
  plans: readonly Planned[],
  needs: 'work' | 'edit' = 'work',
): Promise<ReadonlySet<Planned>> {
  if (!plans.length) return new Set();
  const sites = await database
    .selectFrom('websites')
    .select(['id', 'hosting_id'])
    .where('id', 'in', plans.flatMap(sitesOf))
    .execute();
  const people = new Set(plans.flatMap(peopleOf));
  const accesses = new Map(
    await Promise.all(
      [...people].map(async (id) => [id, await readAccess(database, workspaceId, id)] as const),
    ),
  );
  const mayDo = (plan: Plan, person: string) => {
    const access = accesses.get(person);
    if (!access || (needs === 'edit' && !access.edits)) return false;
    return sitesOf(plan).every((id) => {
      const site = sites.find((one) => one.id === id);
      return site && atLeast(access.toSite(site), 'operate');
    });
  };
  return new Set(plans.filter((plan) => !peopleOf(plan).some((person) => mayDo(plan, person))));
}
