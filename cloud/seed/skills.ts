import type { Store } from '../github/index.ts';
import type { RepositoryStore } from '../repositories/index.ts';
import { configureSkill, connectSource, createSkill } from '../skills/index.ts';
import { EXAMPLE_OWNER } from './repositories.ts';

const REPOSITORY = { owner: EXAMPLE_OWNER, name: 'website-skills' };
const WEBSITE = 'Harbor Bakery';

const INSTRUCTIONS = `# Opening hours

Customers come for bread, so the hours on the website have to be right.

1. Read the page “Opening hours”, the footer and the contact page.
2. Compare the hours that they name, and look for public holidays in the next days.
3. Report each place that says something else, with its address and the words that stand there.

Propose one Action for each difference. Never guess the right hours: ask the owner for them.
`;

/** Gives one website a skill of its own, which is edited in a GitHub folder, too. Called again: does nothing. */
export async function placeExampleSkill(store: RepositoryStore & Store): Promise<void> {
  const { database } = store;
  const website = await database
    .selectFrom('websites')
    .innerJoin('github_accounts', (join) => join.onTrue())
    .innerJoin('users', 'users.id', 'user_id')
    .select(['websites.id', 'workspace_id', 'user_id', 'users.name', 'email'])
    .where('websites.name', '=', WEBSITE)
    .where('login', '=', EXAMPLE_OWNER)
    .executeTakeFirst();
  if (!website?.user_id || (await isPlaced(store))) return;
  const { id: siteId, workspace_id: workspaceId, user_id: userId } = website;
  // Left behind by a start that was ended halfway.
  await database.deleteFrom('skills').where('site_id', '=', siteId).execute();
  const repository =
    (await store.github.find(userId, REPOSITORY)) ??
    (await store.github.create(userId, REPOSITORY)).repository;
  const isEmpty = !(await store.github.open(repository).headOf(repository.branch));
  const skillId = await createSkill(
    store,
    { workspaceId, userId },
    { site_id: siteId, active: true, changeNote: 'Initial version' },
    {
      name: 'Opening hours',
      description: 'Finds places on the website that name different opening hours.',
      instructions: INSTRUCTIONS,
      files: {},
      defaults: { days: 14 },
      capabilities: ['wordpress.read'],
      suggested_cadence: 'weekly',
    },
  );
  await configureSkill(
    store,
    { workspaceId, userId, siteId, skillId },
    {
      revision: 0,
      enabled: true,
      version: 1,
      parameters: {},
      extraContext: 'The shop at the harbour opens an hour later than the bakery.',
      autoAccept: false,
      schedule: { cadence: 'off', timezone: 'UTC' },
    },
  );
  const { name, email } = website;
  await connectSource(
    store,
    { workspaceId, skillId, user: { id: userId, name, email } },
    {
      revision: 0,
      repository: `${REPOSITORY.owner}/${REPOSITORY.name}`,
      branch: repository.branch,
      path: '.claude/skills/opening-hours',
      mode: isEmpty ? 'publish' : 'import',
    },
  );
}

const isPlaced = ({ database }: Store) =>
  database
    .selectFrom('skill_sources')
    .select('skill_id')
    .where('owner', '=', REPOSITORY.owner)
    .where('name', '=', REPOSITORY.name)
    .executeTakeFirst();
