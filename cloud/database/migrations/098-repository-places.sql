-- Anybody can connect a free name, so an access counts for the person whom the repository's owner has confirmed. What
-- people have today stays theirs.
alter table github_collaborators add column user_id uuid references users on delete set null;
update github_collaborators set user_id = github_accounts.user_id
from github_accounts
where github_accounts.login = github_collaborators.login;
create index github_collaborators_user on github_collaborators (user_id);

-- A repository at GitHub is known by GitHub's own id, as its name may change. The service keeps those without one.
alter table website_repositories add column github_id text;
alter table skill_sources add column github_id text;

create or replace view handed_over_websites as
select site_id, workspace_id, owner, website_repositories.name, github_id
from website_repositories
join websites on websites.id = site_id
join prepared_workspaces using (workspace_id)
where claimed_at is not null;
