import { bundle } from '../../content/index.ts';
import {
  bindReached,
  type Change,
  type GitHubAccount,
  type Repository,
  type Store,
  saveAccount,
} from '../github/index.ts';
import { openRepository, type RepositoryStore, rememberTemplate } from '../repositories/index.ts';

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

const DAY = 24 * 60 * 60_000;

type Files = Record<string, string>;

/** What came when: the files of a commit that are new or have changed. */
const historyOf = (website: string): { message: string; daysAgo: number; files: Files }[] => [
  {
    message: `Start the theme of ${website}`,
    daysAgo: 60,
    files: {
      'style.css': THEME['style.css']?.replace('1.2.0', '1.0.0') ?? '',
      'theme.json': '{}\n',
    },
  },
  {
    message: 'Show posts, with a header and a footer',
    daysAgo: 45,
    files: Object.fromEntries(Object.entries(THEME).filter(([path]) => path.endsWith('.html'))),
  },
  { message: 'Add colours and the notice', daysAgo: 20, files: THEME },
];

/** Connects the example's person with their account at the GitHub that came with it, unless they have done so. */
export async function connectExampleGitHub(
  store: Parameters<typeof saveAccount>[0],
  account: string,
): Promise<void> {
  const person = await store.database
    .selectFrom('users')
    .leftJoin('github_connections', 'user_id', 'users.id')
    .select('users.id')
    .where('github_login', '=', EXAMPLE_OWNER)
    .where('tokens', 'is', null)
    .executeTakeFirst();
  if (person) await saveAccount(store, person.id, JSON.parse(account) as GitHubAccount);
}

/** Gives the example's GitHub account the repositories of two websites, unless one has its own already. */
export async function placeExampleRepositories({ database, github }: Store): Promise<void> {
  // The other one is left to be found and chosen.
  const [{ website: boundWebsite = '' } = {}] = REPOSITORIES;
  const place = await database
    .selectFrom('websites')
    .innerJoin('members', 'members.workspace_id', 'websites.workspace_id')
    .innerJoin('users', 'users.id', 'members.user_id')
    .leftJoin('website_repositories', 'site_id', 'websites.id')
    .select(['websites.id', 'site_id', 'users.id as userId', 'users.name', 'email'])
    .where('websites.name', '=', boundWebsite)
    .where('github_login', '=', EXAMPLE_OWNER)
    .executeTakeFirst();
  if (!place || place.site_id) return;
  const author = { id: place.userId, name: place.name, email: place.email };
  const filled = [];
  for (const { name, website } of REPOSITORIES) {
    const wanted = { owner: EXAMPLE_OWNER, name };
    const reached =
      (await github.find(author.id, wanted)) ?? (await github.create(author.id, wanted)).repository;
    await fill(github.open(reached), reached.branch, author, historyOf(website));
    filled.push(reached);
  }
  // Last, since it says that the rest is done.
  const who = { userId: author.id, login: EXAMPLE_OWNER };
  if (filled[0]) await bindReached(database, place.id, who, filled[0]);
}

/** Goes on where a start was ended halfway. */
async function fill(
  repository: Repository,
  branch: string,
  author: Change['author'],
  history: ReturnType<typeof historyOf>,
) {
  let parent = await repository.headOf(branch);
  const present = new Set(parent && (await repository.filesAt(parent)).map(({ path }) => path));
  for (const { message, daysAgo, files } of history) {
    if (Object.keys(files).every((path) => present.has(path))) continue;
    parent = await repository.commit({
      branch,
      parent,
      message,
      author,
      at: new Date(Date.now() - daysAgo * DAY),
      files: Object.entries(files).map(([path, content]) => ({ path, content })),
    });
  }
}

const OLDER_CONTEXT = 'North Trail Outfitters';
const OLDER = {
  version: '0.9.0',
  files: bundle.template.files.filter(({ path }) => !path.endsWith('/dns.md')),
};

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
  await rememberTemplate(store.database, OLDER);
  await store.database
    .updateTable('repositories')
    .set({ template_version: OLDER.version })
    .where('id', '=', id)
    .execute();
}
