-- One of the app's website agents, as one website uses it.
create table site_agents (
  id uuid primary key default gen_random_uuid(),
  site_id uuid not null references websites on delete cascade,
  agent_id text not null,
  connected boolean not null default true,
  revision integer not null default 1,
  parameters jsonb not null default '{}',
  additional_context text not null default '',
  runner_policy jsonb,
  unique (site_id, agent_id)
);

-- Whatever repeats has one row here, so that one look finds all that is due.
create table schedules (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid not null references websites on delete cascade,
  -- "saved" was made on the Schedules page; "skill" and "agent" belong to a website's settings for them.
  kind text not null,
  skill_id uuid references skills on delete cascade,
  task_id uuid references tasks on delete cascade,
  site_agent_id uuid references site_agents on delete cascade,
  cadence text not null,
  interval_hours integer,
  timezone text not null,
  -- The first run, whose day and local time the months are counted from.
  starts_at timestamptz not null,
  next_due timestamptz,
  status text not null default 'active',
  last_error text,
  user_id uuid references users on delete set null,
  device_id uuid,
  selection jsonb,
  revision integer not null default 1,
  created_at timestamptz not null default clock_timestamp()
);
create index schedules_due on schedules (next_due) where status = 'active';
create index schedules_site on schedules (site_id);
create index schedules_workspace on schedules (workspace_id);
create unique index schedules_skill on schedules (site_id, skill_id) where kind = 'skill';
create unique index schedules_agent on schedules (site_agent_id) where kind = 'agent';

-- One due time makes one run, whoever looks first.
create table schedule_runs (
  schedule_id uuid not null references schedules on delete cascade,
  due_at timestamptz not null,
  task_id uuid not null references tasks on delete cascade,
  primary key (schedule_id, due_at)
);
create index schedule_runs_task on schedule_runs (task_id);

-- What a request did, so that its repetition after a lost answer does nothing.
create table answered_requests (
  id uuid primary key,
  user_id uuid not null references users on delete cascade,
  answer jsonb not null,
  created_at timestamptz not null default now()
);
