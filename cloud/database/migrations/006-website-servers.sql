-- What the service signs in to a hosting's server with: sealed with a key that lies outside the database.
create table hosting_secrets (
  hosting_id uuid primary key references hostings on delete cascade,
  sealed text not null
);

-- Every command, shell and file transfer that was ever begun, so that none runs a second time.
create table ssh_channels (
  id uuid primary key,
  run_id uuid not null references project_runs on delete cascade
);
create index ssh_channels_run on ssh_channels (run_id);

-- The caller's own id of the access: asked again, it answers the same one while that lives.
alter table project_runs add column request_id uuid;
create unique index project_runs_request on project_runs (user_id, request_id);
