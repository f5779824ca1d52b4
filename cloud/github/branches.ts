import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import { fullName, hasShellSigns } from './names.ts';
import { boundRepository } from './website-source.ts';

interface Branches {
  staging: string;
  production: string;
}

const CHANGED = 'The branches were changed elsewhere. Reload and save again.';

/** What the website's branches are called. Whether they are there is for its repository to say. */
export async function branchesOf(database: Database, siteId: string) {
  const bound = await boundRepository(database, siteId);
  const saved = await database
    .selectFrom('workflow_branches')
    .select(['staging', 'production', 'revision'])
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  return {
    repository: bound ? fullName(bound) : null,
    ...(saved ?? { staging: 'staging', production: bound?.branch ?? 'main', revision: 0 }),
  };
}

export async function saveBranches(
  database: Database,
  siteId: string,
  { revision, ...branches }: Branches & { revision: number },
) {
  const present = await branchesOf(database, siteId);
  const named = [branches.staging, branches.production];
  // A repository may have had such a branch before the website came here.
  if (named.some((name) => hasShellSigns(name) && !Object.values(present).includes(name)))
    throw new Refusal(
      400,
      'Choose a branch whose name has no signs that a command line carries out, such as $ or ;.',
    );
  const saved = revision
    ? await database
        .updateTable('workflow_branches')
        .set({ ...branches, revision: revision + 1 })
        .where('site_id', '=', siteId)
        .where('revision', '=', revision)
        .returning('revision')
        .executeTakeFirst()
    : await database
        .insertInto('workflow_branches')
        .values({ site_id: siteId, ...branches })
        .onConflict((conflict) => conflict.doNothing())
        .returning('revision')
        .executeTakeFirst();
  if (!saved) throw new Refusal(409, CHANGED, 'revision_conflict');
}
