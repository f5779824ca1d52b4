create table workspaces (
  id uuid primary key default gen_random_uuid(),
  name text not null,
  release_ring text not null default 'stable',
  created_at timestamptz not null default now()
);

create table members (
  workspace_id uuid not null references workspaces on delete cascade,
  user_id uuid not null references users on delete cascade,
  role text not null,
  -- Read-only access to every website, from an earlier setup.
  all_sites boolean not null default false,
  access_revision integer not null default 1,
  created_at timestamptz not null default clock_timestamp(),
  primary key (workspace_id, user_id)
);
create index members_user on members (user_id);

create table hostings (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  name text not null,
  provider text not null,
  status text not null default 'not-connected',
  verified_at timestamptz,
  connection jsonb not null default '{}',
  created_at timestamptz not null default clock_timestamp()
);
create index hostings_workspace on hostings (workspace_id);

create table hosting_servers (
  id uuid primary key default gen_random_uuid(),
  hosting_id uuid not null references hostings on delete cascade,
  name text not null,
  status text not null,
  verified_at timestamptz,
  url text,
  provider_account_id text,
  legacy boolean not null default false
);
create index hosting_servers_hosting on hosting_servers (hosting_id);

create table websites (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  hosting_id uuid not null references hostings on delete cascade,
  name text not null,
  url text not null,
  status text not null default 'not-connected',
  -- What it was before it was disabled.
  former_status text,
  kind text not null default '',
  platform text,
  platform_version text,
  identified_by text,
  identification_confidence text,
  address_proof text,
  runtime text,
  architecture text,
  capabilities jsonb not null default '[]',
  verified_at timestamptz,
  last_check_at timestamptz,
  last_check_error text,
  verification jsonb not null default '{}',
  connection jsonb not null default '{}',
  study_status text not null default 'none',
  study_revision text,
  studied_at timestamptz,
  production_site_id uuid references websites on delete set null,
  staging_detached_at timestamptz,
  lifecycle_revision integer not null default 1,
  created_at timestamptz not null default clock_timestamp()
);
create index websites_workspace on websites (workspace_id);
create index websites_hosting on websites (hosting_id);
create index websites_production on websites (production_site_id);

create table site_environments (
  site_id uuid primary key references websites on delete cascade,
  server_id uuid not null references hosting_servers on delete cascade,
  environment text not null,
  revision integer not null default 1,
  site_path text
);

-- Server access of a website's own.
create table website_grants (
  site_id uuid primary key references websites on delete cascade,
  state text not null,
  enforcement text not null,
  revision integer not null default 1,
  server_id uuid references hosting_servers on delete set null
);

create table website_keys (
  site_id uuid primary key references websites on delete cascade,
  state text not null,
  reaches text,
  reason text,
  checked_at timestamptz
);

-- What a person may do on one hosting or one website, whatever their role.
create table resource_grants (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  user_id uuid not null references users on delete cascade,
  hosting_id uuid references hostings on delete cascade,
  site_id uuid references websites on delete cascade,
  access text not null,
  created_at timestamptz not null default clock_timestamp(),
  check (num_nonnulls(hosting_id, site_id) = 1),
  unique (user_id, hosting_id),
  unique (user_id, site_id)
);
create index resource_grants_workspace on resource_grants (workspace_id, user_id);

-- To a workspace, or to one hosting or website of it.
create table invitations (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  email text not null,
  role text not null,
  hosting_id uuid references hostings on delete cascade,
  site_id uuid references websites on delete cascade,
  token_hash text not null unique,
  delivery text not null,
  expires_at timestamptz not null,
  created_at timestamptz not null default clock_timestamp()
);
create index invitations_workspace on invitations (workspace_id);

create table registration_handoffs (
  id uuid primary key,
  user_id uuid not null references users on delete cascade,
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid references websites on delete cascade,
  acknowledged boolean not null default false,
  created_at timestamptz not null default now()
);
