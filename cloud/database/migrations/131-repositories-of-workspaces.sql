-- A repository that the service has made for a website belongs to its workspace. Others are their owner's.
alter table github_repositories add column workspace_id uuid references workspaces on delete set null;
create index github_repositories_workspace on github_repositories (workspace_id);

-- Where websites of one workspace alone have it, it was made for one of them.
update github_repositories as made set workspace_id = bound.workspace_id
from (
  select lower(owner) as owner, lower(website_repositories.name) as name,
    min(workspace_id::text)::uuid as workspace_id
  from website_repositories
  join websites on websites.id = site_id
  where github_id is null
  group by 1, 2
  having count(distinct workspace_id) = 1
) as bound
where (made.owner, made.name) = (bound.owner, bound.name);

-- Who says which people may use a website's repository.
create or replace view repository_stewards as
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
