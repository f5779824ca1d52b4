-- The accounts by which people work at GitHub itself, through the service's GitHub App.
create table github_connections (
  user_id uuid primary key references users on delete cascade,
  -- GitHub's own id, as logins change.
  account_id text not null,
  login text not null,
  -- Sealed. Nothing once GitHub has refused them.
  tokens text
);

-- The sealed account that has come from GitHub, while its person is asked whether to connect it.
alter table github_authorizations add column account text;
