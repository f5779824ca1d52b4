import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type Database, transaction } from '../database/index.ts';
import { prepareRepositoryFolder } from '../github/index.ts';
import { openRepository, type RepositoryStore } from '../repositories/index.ts';

/** The theme as it is on the example websites, by its paths. */
const THEME = Object.fromEntries(
  Object.entries(
    import.meta.glob<string>('../../shared/example-theme/**/*.*', {
      query: '?raw',
      import: 'default',
      eager: true,
    }),
  ).map(([path, text]) => [path.replace(/^.*\/example-theme\//, ''), text]),
);

export const EXAMPLE_OWNER = 'robin-vale';
const REPOSITORIES = [
  { name: 'harbor-bakery', website: 'Harbor Bakery' },
  { name: 'pinewood-dental', website: 'Pinewood Dental' },
];

const DAY = 24 * 60 * 60;

/** What came when: the files of a commit that are new or have changed. */
const historyOf = (website: string) => [
  {
    message: `Start the theme of ${website}`,
    daysAgo: 60,
    files: { 'style.css': THEME['style.css']?.replace('1.2.0', '1.0.0'), 'theme.json': '{}\n' },
  },
  {
    message: 'Show posts, with a header and a footer',
    daysAgo: 45,
    files: Object.fromEntries(Object.entries(THEME).filter(([path]) => path.endsWith('.html'))),
  },
  { message: 'Add colours and the notice', daysAgo: 20, files: THEME },
];

/** Gives the example's GitHub account the repositories of two websites, unless it has any. */
export async function placeExampleRepositories(place: {
  database: Database;
  gitHubFolder: string;
}): Promise<void> {
  const isOwner = await place.database
    .selectFrom('github_accounts')
    .select('login')
    .where('login', '=', EXAMPLE_OWNER)
    .executeTakeFirst();
  const owned = await place.database
    .selectFrom('github_repositories')
    .select('name')
    .where('owner', '=', EXAMPLE_OWNER)
    .executeTakeFirst();
  if (!isOwner || owned) return;
  for (const { name, website } of REPOSITORIES) {
    const folder = await prepareRepositoryFolder(place.gitHubFolder, {
      owner: EXAMPLE_OWNER,
      name,
    });
    const git = spawn('git', ['--git-dir', folder, 'fast-import', '--quiet', '--force'], {
      stdio: ['pipe', 'ignore', 'inherit'],
    });
    git.stdin.end(importOf(website));
    const [code] = await once(git, 'exit');
    if (code) throw new Error(`The repository of ${website} could not be filled.`);
  }
  // Last and at once, since it says that the rest is done.
  await transaction(place.database, async (open) => {
    await open
      .insertInto('github_repositories')
      .values(REPOSITORIES.map(({ name }) => ({ owner: EXAMPLE_OWNER, name })))
      .execute();
    // The other one is left to be found and chosen.
    const [{ name = '', website = '' } = {}] = REPOSITORIES;
    await open
      .insertInto('website_repositories')
      .columns(['site_id', 'owner', 'name', 'branch'])
      .expression(({ selectFrom, val }) =>
        selectFrom('websites')
          .select([
            'id',
            val(EXAMPLE_OWNER).as('owner'),
            val(name).as('name'),
            val('main').as('branch'),
          ])
          .where('websites.name', '=', website),
      )
      .onConflict((conflict) => conflict.doNothing())
      .execute();
  });
}

function importOf(website: string): string {
  const today = Math.floor(Date.now() / 1000);
  const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`;
  return historyOf(website)
    .map(({ message, daysAgo, files }) => {
      const who = `Robin Vale <robin@studio.example> ${today - daysAgo * DAY} +0000`;
      const changes = Object.entries(files).map(
        ([path, text]) => `M 100644 inline ${path}\n${data(text ?? '')}`,
      );
      return `commit refs/heads/main\ncommitter ${who}\n${data(message)}${changes.join('')}`;
    })
    .join('');
}

const OLDER_CONTEXT = 'North Trail Outfitters';

/** Lets one website follow an older template, so that there is an upgrade to try. */
export async function placeOlderContext(store: RepositoryStore): Promise<void> {
  const site = await store.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', OLDER_CONTEXT)
    .where(({ not, exists, selectFrom }) =>
      not(exists(selectFrom('repositories').select('id').whereRef('site_id', '=', 'websites.id'))),
    )
    .executeTakeFirst();
  if (!site) return;
  const place = { workspaceId: site.workspace_id, siteId: site.id, kind: 'context' } as const;
  const { id } = await openRepository(store, place);
  await store.database
    .updateTable('repositories')
    .set({ template_version: '0.9.0' })
    .where('id', '=', id)
    .execute();
}
