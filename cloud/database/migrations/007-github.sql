-- While the service has no GitHub App it keeps what GitHub would. Logins are written small here, as case doesn't
-- tell them apart. One stays with whoever named it first: its repositories are theirs.
create table github_accounts (
  login text primary key,
  user_id uuid references users on delete set null,
  -- Of the key that Git signs in with.
  key_hash text
);
insert into github_accounts (login, user_id)
  select distinct on (lower(github_login)) lower(github_login), id
  from users where github_login is not null
  order by lower(github_login), created_at;
update users set github_login = null
  where github_login is not null
  and not exists (select from github_accounts where login = lower(github_login) and user_id = users.id);

create table github_repositories (
  owner text not null references github_accounts,
  name text not null,
  created_at timestamptz not null default now(),
  primary key (owner, name)
);

-- Others than the owner who may read or write.
create table github_collaborators (
  owner text not null,
  name text not null,
  login text not null,
  access text not null,
  primary key (owner, name, login),
  foreign key (owner, name) references github_repositories on delete cascade
);
