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
  created_at timestamptz not null default clock_timestamp()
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
  primary key (site_id, skill_id)
);
create index site_skills_skill on site_skills (skill_id);
