-- Who has the account below which a website's repository lies, wherever that is.
create view repository_stewards as
select site_id, repository_owners.user_id
from website_repositories
join repository_owners
  on repository_owners.owner = lower(website_repositories.owner) and is_kept = (github_id is null);
