-- The accounts by which people work at GitHub itself, through the service's GitHub App.
create table github_connections (
  user_id uuid primary key references users on delete cascade,
  -- GitHub's own id, as logins change.
  account_id text not null,
  login text not null,
  -- Sealed. Nothing once GitHub has refused them.
  tokens text
);

-- A person on their way to the page on which they connect their GitHub account.
create table github_authorizations (
  state_hash text primary key,
  user_id uuid not null references users on delete cascade,
  expires_at timestamptz not null,
  -- What has come from GitHub, sealed, while the person is asked whether to connect it.
  account text
);

-- While the service has no GitHub App it keeps what GitHub would, in this table and the next two. Logins are written small
-- here, as case doesn't tell them apart. One stays with whoever named it first: its repositories are theirs.
create table github_accounts (
  login text primary key,
  user_id uuid references users on delete set null,
  -- Of the key that Git signs in with.
  key_hash text
);

create table github_repositories (
  owner text not null references github_accounts,
  name text not null,
  created_at timestamptz not null default now(),
  -- Whose it is where the service has made it for a website. Others are their owner's.
  workspace_id uuid references workspaces on delete set null,
  primary key (owner, name)
);
create index github_repositories_workspace on github_repositories (workspace_id);

-- Others than the owner who may read or write.
create table github_collaborators (
  owner text not null,
  name text not null,
  login text not null,
  access text not null,
  -- Whom the repository's owner has confirmed: anybody can connect a free name.
  user_id uuid references users on delete set null,
  primary key (owner, name, login),
  foreign key (owner, name) references github_repositories on delete cascade
);
create index github_collaborators_user on github_collaborators (user_id);

-- Which repository holds a website's source.
create table website_repositories (
  site_id uuid primary key references websites on delete cascade,
  owner text not null,
  name text not null,
  branch text not null,
  -- GitHub's own id, as names change. The service keeps the repositories without one.
  github_id text
);

-- Whose the accounts are below which repositories lie: names that the service keeps, and accounts at GitHub.
create view repository_owners as
select login as owner, true as is_kept, user_id from github_accounts where user_id is not null
union all
select lower(login), false, user_id from github_connections;

-- Who says which people may use a website's repository.
create view repository_stewards as
select site_id, repository_owners.user_id
from website_repositories
join repository_owners
  on repository_owners.owner = lower(website_repositories.owner) and is_kept = (github_id is null)
where github_id is not null or not exists (
  select from github_repositories as made
  where made.owner = lower(website_repositories.owner) and made.name = lower(website_repositories.name)
    and made.workspace_id is not null
)
union all
select site_id, members.user_id
from website_repositories
join github_repositories as made
  on made.owner = lower(website_repositories.owner) and made.name = lower(website_repositories.name)
join members on members.workspace_id = made.workspace_id and members.role = 'owner'
where github_id is null;

-- Websites that their client works on now, each with the repository that was prepared for it.
create view handed_over_websites as
select site_id, workspace_id, owner, website_repositories.name, github_id
from website_repositories
join websites on websites.id = site_id
join prepared_workspaces using (workspace_id)
where claimed_at is not null;

-- Who has asked to write to such a repository, or was seen to be allowed to. It counts for one account and one
-- repository: another one is looked at anew.
create table repository_access (
  site_id uuid not null references websites on delete cascade,
  user_id uuid not null references users on delete cascade,
  login text not null,
  owner text not null,
  name text not null,
  state text not null check (state in ('requested', 'verified')),
  changed_at timestamptz not null default now(),
  primary key (site_id, user_id)
);

-- What of that still stands.
create view current_repository_access as
select site_id, user_id, login, state
from repository_access
join handed_over_websites using (site_id, owner, name)
join users on users.id = user_id and lower(github_login) = lower(login);
