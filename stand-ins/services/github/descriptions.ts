/*
 * Turns the short records of accounts, repositories, installations and the app into the long
 * objects that GitHub sends. The functions are pure: they take the web address and the records,
 * and build links and ids from them without looking anything up. Callers therefore find the
 * owner's account and the rights beforehand and pass them in. userOf is the common piece, placed
 * inside the others wherever an account appears. Fields without a counterpart in the records get
 * fixed values, which keeps the answers the same from run to run.
 */
import type { components } from '@octokit/openapi-types';
import type { Account, Installation, Records, StoredRepository } from './records.ts';

// What GitHub tells of its things. The types are those of its own public description, so that nothing is left out here
// which the real one sends, and nothing is said that it would not.

type Schemas = components['schemas'];

/**
 * One fixed moment for all dates, so answers do not change with the clock.
 */
const EPOCH = '2024-01-01T00:00:00Z';

/**
 * A list of members makes an account an organization, even when the list is empty, since an empty
 * array is truthy. Braces without a dollar sign, as in {/gist_id}, stay in the text as templates
 * for the client to fill.
 */
export const userOf = (web: string, { id, login, members }: Account): Schemas['simple-user'] => {
  const url = `${web}/api/v3/users/${login}`;
  return {
    login,
    id,
    node_id: `U_${id}`,
    avatar_url: `${web}/avatars/${id}`,
    gravatar_id: '',
    url,
    html_url: `${web}/${login}`,
    followers_url: `${url}/followers`,
    following_url: `${url}/following{/other_user}`,
    gists_url: `${url}/gists{/gist_id}`,
    starred_url: `${url}/starred{/owner}{/repo}`,
    subscriptions_url: `${url}/subscriptions`,
    organizations_url: `${url}/orgs`,
    repos_url: `${url}/repos`,
    events_url: `${url}/events{/privacy}`,
    received_events_url: `${url}/received_events`,
    type: members ? 'Organization' : 'User',
    site_admin: false,
  };
};

/** Their e-mail address is nobody's business unless they have made it public. */
export const publicUserOf = (web: string, account: Account): Schemas['public-user'] => ({
  ...userOf(web, account),
  name: account.name,
  company: null,
  blog: '',
  location: null,
  email: null,
  hireable: null,
  bio: null,
  public_repos: 0,
  public_gists: 0,
  followers: 0,
  following: 0,
  created_at: EPOCH,
  updated_at: EPOCH,
});

/**
 * What follows the repository's own API address in each link. For harbor/site, branches_url ends
 * in '/repos/harbor/site/branches{/branch}'. The keys are also used as a type in repositoryOf, so
 * a new line here adds a field to its result.
 */
const PLACES = {
  archive_url: '{archive_format}{/ref}',
  assignees_url: 'assignees{/user}',
  blobs_url: 'git/blobs{/sha}',
  branches_url: 'branches{/branch}',
  collaborators_url: 'collaborators{/collaborator}',
  comments_url: 'comments{/number}',
  commits_url: 'commits{/sha}',
  compare_url: 'compare/{base}...{head}',
  contents_url: 'contents/{+path}',
  contributors_url: 'contributors',
  deployments_url: 'deployments',
  downloads_url: 'downloads',
  events_url: 'events',
  forks_url: 'forks',
  git_commits_url: 'git/commits{/sha}',
  git_refs_url: 'git/refs{/sha}',
  git_tags_url: 'git/tags{/sha}',
  hooks_url: 'hooks',
  issue_comment_url: 'issues/comments{/number}',
  issue_events_url: 'issues/events{/number}',
  issues_url: 'issues{/number}',
  keys_url: 'keys{/key_id}',
  labels_url: 'labels{/name}',
  languages_url: 'languages',
  merges_url: 'merges',
  milestones_url: 'milestones{/number}',
  notifications_url: 'notifications{?since,all,participating}',
  pulls_url: 'pulls{/number}',
  releases_url: 'releases{/id}',
  stargazers_url: 'stargazers',
  statuses_url: 'statuses/{sha}',
  subscribers_url: 'subscribers',
  subscription_url: 'subscription',
  tags_url: 'tags',
  teams_url: 'teams',
  trees_url: 'git/trees{/sha}',
} as const;

/**
 * The description marks the permissions as optional. NonNullable makes callers pass them, so no
 * repository goes out without a word on rights.
 */
type Permissions = NonNullable<Schemas['full-repository']['permissions']>;

/**
 * The result satisfies both the full form, for a single repository, and the form used in lists, so
 * one function serves all routes. The record names its owner only by login, which is why the
 * account comes as a separate argument.
 */
export function repositoryOf(
  web: string,
  repository: StoredRepository,
  owner: Account,
  permissions: Permissions,
): Schemas['full-repository'] & Schemas['repository'] {
  const { id, name, branch, isArchived } = repository;
  const fullName = `${owner.login}/${name}`;
  // This address is for programs and goes through /api/v3, while html_url and clone_url are built
  // on the bare web address, where Git requests are answered too.
  const url = `${web}/api/v3/repos/${fullName}`;
  // Object.fromEntries forgets which keys it was given, so the cast restores them for the
  // compiler. In the links below, git_url keeps the port by using host, while ssh_url uses
  // hostname, because what follows the colon there is read as a path.
  return {
    ...(Object.fromEntries(
      Object.entries(PLACES).map(([field, path]) => [field, `${url}/${path}`]),
    ) as Record<keyof typeof PLACES, string>),
    id,
    node_id: `R_${id}`,
    name,
    full_name: fullName,
    private: true,
    owner: userOf(web, owner),
    html_url: `${web}/${fullName}`,
    description: null,
    fork: false,
    url,
    clone_url: `${web}/${fullName}.git`,
    git_url: `git://${new URL(web).host}/${fullName}.git`,
    ssh_url: `git@${new URL(web).hostname}:${fullName}.git`,
    svn_url: `${web}/${fullName}`,
    mirror_url: null,
    default_branch: branch,
    homepage: null,
    language: null,
    license: null,
    forks: 0,
    forks_count: 0,
    stargazers_count: 0,
    watchers: 0,
    watchers_count: 0,
    open_issues: 0,
    open_issues_count: 0,
    network_count: 0,
    subscribers_count: 0,
    size: 0,
    has_issues: true,
    has_projects: true,
    has_wiki: false,
    has_pages: false,
    has_downloads: true,
    has_discussions: false,
    archived: isArchived,
    disabled: false,
    pushed_at: EPOCH,
    created_at: EPOCH,
    updated_at: EPOCH,
    permissions,
  };
}

/** The rights that the documentation has people give the App, and no more. */
const PERMISSIONS: Schemas['app-permissions'] = { contents: 'write', metadata: 'read' };

/**
 * The account has to be the one that the installation belongs to, since its id becomes target_id
 * and its members decide target_type. The function does not compare the two.
 */
export function installationOf(
  web: string,
  { app }: Records,
  { id, repositories }: Installation,
  account: Account,
): Schemas['installation'] {
  // Repositories hold either the word 'all' or a selection. Only the kind is told here; the
  // repositories themselves are asked for at repositories_url.
  return {
    id,
    account: userOf(web, account),
    app_id: app.id,
    app_slug: app.slug,
    target_id: account.id,
    target_type: account.members ? 'Organization' : 'User',
    permissions: PERMISSIONS,
    events: [],
    single_file_name: null,
    repository_selection: repositories === 'all' ? 'all' : 'selected',
    access_tokens_url: `${web}/api/v3/app/installations/${id}/access_tokens`,
    repositories_url: `${web}/api/v3/installation/repositories`,
    html_url: `${web}/settings/installations/${id}`,
    created_at: EPOCH,
    updated_at: EPOCH,
    suspended_by: null,
    suspended_at: null,
  };
}

/**
 * The owner is passed in, as the app's record is read only for its id and slug. The permissions
 * repeat those of installationOf and have to be changed together with them, or the app would ask
 * for other rights than its installations show.
 */
export const appOf = (web: string, { app }: Records, owner: Account): Schemas['integration'] => ({
  id: app.id,
  slug: app.slug,
  node_id: `A_${app.id}`,
  owner: userOf(web, owner),
  name: 'Trellane',
  description: null,
  external_url: 'https://trellane.example',
  html_url: `${web}/github-apps/${app.slug}`,
  created_at: EPOCH,
  updated_at: EPOCH,
  permissions: { contents: 'write', metadata: 'read' },
  events: [],
});
