-- Which repository of GitHub's holds a website's source.
create table website_repositories (
  site_id uuid primary key references websites on delete cascade,
  owner text not null,
  name text not null,
  branch text not null
);

create table workflow_settings (
  site_id uuid primary key references websites on delete cascade,
  execute boolean not null default true,
  revision integer not null default 0,
  delivery jsonb not null default '{"mode":"production","stagingSiteId":null,"instructions":""}',
  delivery_revision integer not null default 0
);

create table tasks (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid not null references websites on delete cascade,
  title text not null,
  details text not null default '',
  acceptance text not null default '',
  risks text not null default '',
  priority text not null default 'normal',
  status text not null,
  phase text not null default 'execute',
  revision integer not null default 1,
  error text,
  origin text not null,
  source jsonb not null,
  selection jsonb,
  -- The file or address that a finding is about.
  target text not null default '',
  delivery jsonb,
  outcome jsonb,
  discussion jsonb,
  -- A worker may take it: who wants it done, and on which computer once one has begun.
  waiting boolean not null default false,
  user_id uuid references users on delete set null,
  device_id uuid,
  created_at timestamptz not null default clock_timestamp(),
  queued_at timestamptz
);
create index tasks_site on tasks (site_id);
create index tasks_workspace on tasks (workspace_id, created_at);
create index tasks_waiting on tasks (workspace_id, user_id, device_id) where waiting;

create table task_events (
  id uuid primary key default gen_random_uuid(),
  task_id uuid not null references tasks on delete cascade,
  position bigint generated always as identity,
  kind text not null,
  revision integer not null,
  details jsonb not null default '{}',
  created_at timestamptz not null default clock_timestamp()
);
create index task_events_task on task_events (task_id, position);

-- One computer's work on one phase, from its claim to its end.
create table task_attempts (
  id uuid primary key default gen_random_uuid(),
  task_id uuid not null references tasks on delete cascade,
  site_id uuid not null references websites on delete cascade,
  phase text not null,
  user_id uuid not null references users on delete cascade,
  device_id uuid not null,
  seen_at timestamptz not null default now(),
  -- No more words from people.
  sealed boolean not null default false,
  -- Of the last activity that it told.
  sequence integer not null default -1,
  -- The reviewed source that it prepares changes of.
  source jsonb,
  ended_at timestamptz
);
create unique index task_attempts_live on task_attempts (task_id) where ended_at is null;
-- A website is changed by one attempt at a time.
create unique index task_attempts_changing on task_attempts (site_id)
  where ended_at is null and phase = 'execute';

create table runner_devices (
  user_id uuid not null references users on delete cascade,
  device_id uuid not null,
  workspace_id uuid not null references workspaces on delete cascade,
  name text not null,
  seen_at timestamptz not null default now(),
  primary key (workspace_id, user_id, device_id)
);

-- An Action has one conversation, which belongs to it and not to the person who opened it.
alter table chats add column task_id uuid unique references tasks on delete cascade;
-- Who wrote, where that is not the conversation's owner.
alter table messages add column writer_id uuid references users on delete set null;
create index messages_writer on messages (writer_id) where writer_id is not null;

-- Words for the worker.
create table task_inputs (
  message_id uuid primary key references messages on delete cascade,
  attempt_id uuid not null references task_attempts on delete cascade,
  received boolean not null default false
);
create index task_inputs_attempt on task_inputs (attempt_id);
