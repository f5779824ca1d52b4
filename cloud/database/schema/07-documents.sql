-- What agents read, of a website or of the whole workspace. The objects lie in Git folders; which commit is the newest is
-- decided here, together with the documents.
create table repositories (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid references websites on delete cascade,
  kind text not null,
  head text,
  tree text,
  -- Every file of the newest commit, as the snapshot answers it.
  files jsonb not null default '[]',
  template_version text,
  -- How many the history holds at most; unknown until they are counted by the next save.
  objects integer,
  unique nulls not distinct (workspace_id, site_id, kind)
);

-- A save that is sent again after a lost answer is answered again, not made again.
create table repository_saves (
  repository_id uuid not null references repositories on delete cascade,
  operation_id uuid not null,
  head text not null,
  primary key (repository_id, operation_id)
);

create table documents (
  id uuid primary key,
  site_id uuid not null references websites on delete cascade,
  position bigint generated always as identity,
  path text not null,
  title text not null,
  content text not null,
  content_hash text not null,
  revision integer not null default 1,
  source_path text,
  aliases jsonb not null default '[]',
  customized boolean not null default false,
  generated_at timestamptz not null default now(),
  unique (site_id, path)
);

-- How far agents have written down what a website is.
create table studies (
  site_id uuid primary key references websites on delete cascade,
  purpose text not null default 'study',
  phase text not null default 'basic',
  -- Each with how deep it goes, and what it said when that was recorded.
  documents jsonb not null,
  -- Of the coverage as an agent has read it last.
  receipt uuid not null default gen_random_uuid(),
  -- Get started has two checks made between Basic and Full, so another reply goes on.
  onboarding boolean not null default false,
  basic_run_id uuid,
  -- The reply that has begun an update goes on with it, however often it asks.
  update_run_id uuid,
  -- The access of the reply that goes on with it now.
  run_id uuid
);
