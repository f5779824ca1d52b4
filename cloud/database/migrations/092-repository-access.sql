-- Websites that their client works on now, each with the repository that was prepared for it.
create view handed_over_websites as
select site_id, workspace_id, owner, website_repositories.name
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
