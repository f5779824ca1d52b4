-- A workspace's skill, or one website's own. What it says stands in its versions.
create table skills (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid references websites on delete cascade,
  version integer not null default 1,
  -- Offered for new attachments and schedules.
  active boolean not null default false,
  kind text not null default 'review',
  category text,
  -- Installed from the library, which keeps it up to date.
  catalog_key text,
  package_version text,
  author_id uuid references users on delete set null,
  created_at timestamptz not null default clock_timestamp(),
  -- Which text of the library it has, so that a newer one is noticed.
  package_hash text
);
create index skills_workspace on skills (workspace_id);
create unique index skills_catalog on skills (workspace_id, catalog_key);

create table skill_versions (
  skill_id uuid not null references skills on delete cascade,
  version integer not null,
  name text not null,
  description text not null default '',
  instructions text not null,
  files jsonb not null default '{}',
  defaults jsonb not null default '{}',
  capabilities jsonb not null default '[]',
  suggested_cadence text,
  change_note text not null default '',
  author_id uuid references users on delete set null,
  created_at timestamptz not null default clock_timestamp(),
  primary key (skill_id, version)
);

-- The folder of a GitHub repository in which a website's own skill is edited, too.
create table skill_sources (
  skill_id uuid primary key references skills on delete cascade,
  owner text not null,
  name text not null,
  branch text not null,
  path text not null,
  revision integer not null default 1,
  error text,
  synced_version integer,
  checked_at timestamptz,
  -- The commit whose folder equals the synced version.
  head text,
  auto_sync boolean not null default true,
  -- Whose GitHub account reaches the repository.
  user_id uuid not null references users on delete cascade,
  github_id text,
  -- Whose words come from the folder. Whoever has it kept up to date since has not written them.
  connected_by uuid not null references users on delete cascade
);
create index skill_sources_user on skill_sources (user_id);

-- A skill as one website uses it.
create table site_skills (
  site_id uuid not null references websites on delete cascade,
  skill_id uuid not null references skills on delete cascade,
  enabled boolean not null default true,
  skill_version integer not null,
  revision integer not null default 1,
  parameters jsonb not null default '{}',
  extra_context text not null default '',
  auto_accept boolean not null default false,
  -- What the last save of these settings said, by its hash: repeated after a lost answer, it changes nothing.
  last_save text,
  primary key (site_id, skill_id)
);
create index site_skills_skill on site_skills (skill_id);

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
