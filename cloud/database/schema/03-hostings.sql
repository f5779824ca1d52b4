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
  -- The one to which the hosting's own access leads.
  legacy boolean not null default false
);
create index hosting_servers_hosting on hosting_servers (hosting_id);

-- What the service signs in to servers with: sealed with a key that lies outside the database. A hosting's own access
-- belongs to none of its servers.
create table hosting_secrets (
  hosting_id uuid not null references hostings on delete cascade,
  sealed text not null,
  server_id uuid references hosting_servers on delete cascade,
  constraint hosting_secrets_access unique nulls not distinct (hosting_id, server_id)
);

-- What the service asks a hosting provider's own interface with.
create table provider_tokens (
  hosting_id uuid primary key references hostings on delete cascade,
  sealed text not null,
  expires_at timestamptz
);

-- What conversations have asked hosting providers for. Changes wait until a person confirms them.
create table provider_requests (
  id uuid primary key default gen_random_uuid(),
  hosting_id uuid not null references hostings on delete cascade,
  -- For whom the agent asked. The same request of theirs, sent again, finds this one.
  user_id uuid not null references users on delete cascade,
  request_id uuid not null,
  tool text not null,
  -- As they were asked for, also in their order.
  arguments json not null,
  state text not null
    check (state in ('pending', 'running', 'done', 'failed', 'unknown', 'declined', 'expired')),
  error text,
  result jsonb,
  created_at timestamptz not null default now(),
  unique (user_id, request_id)
);
create index on provider_requests (hosting_id, created_at);

-- The authorization of a Cloudways account for one run. Its sealed key opens one token, and goes with it.
create table cloudways_handoffs (
  run_id uuid primary key,
  id uuid not null,
  hosting_id uuid not null references hostings on delete cascade,
  user_id uuid not null references users on delete cascade,
  sealed_key text,
  expires_at timestamptz not null,
  application jsonb
);
create index cloudways_handoffs_hosting on cloudways_handoffs (hosting_id);

-- What an exploration has seen on a hosting's server so far, by the access that it was seen with.
create table exploration_observations (
  exploration_id uuid not null,
  request_id uuid not null,
  hosting_id uuid not null references hostings on delete cascade,
  position integer generated always as identity,
  source_revision text not null,
  asked jsonb not null,
  found jsonb not null,
  primary key (exploration_id, request_id)
);
create index exploration_observations_hosting on exploration_observations (hosting_id);
