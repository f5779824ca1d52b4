-- Whose own an account is. Nothing for one that the workspace's websites share. It goes with the person's membership.
alter table connector_accounts
  add column user_id uuid,
  add column checked_at timestamptz,
  add foreign key (workspace_id, user_id) references members on delete cascade,
  drop constraint connector_accounts_workspace_id_provider_subject_key;
create unique index on connector_accounts (workspace_id, provider, subject) where user_id is null;
create unique index on connector_accounts (workspace_id, user_id, provider)
  where user_id is not null;

create view shared_accounts as select * from connector_accounts where user_id is null;

-- The person connects an account for themselves.
alter table connector_attempts add column is_own boolean not null default false;
