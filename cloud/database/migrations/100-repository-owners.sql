-- Whose the accounts are below which repositories lie: names that the service keeps, and accounts at GitHub.
create view repository_owners as
select login as owner, true as is_kept, user_id from github_accounts where user_id is not null
union all
select lower(login), false, user_id from github_connections;
