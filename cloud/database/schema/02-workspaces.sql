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
  -- Read-only access to every website.
  all_sites boolean not null default false,
  access_revision integer not null default 1,
  created_at timestamptz not null default clock_timestamp(),
  primary key (workspace_id, user_id)
);
create index members_user on members (user_id);

-- A workspace that the support account sets up for a client, who claims it afterwards.
create table prepared_workspaces (
  workspace_id uuid primary key references workspaces on delete cascade,
  operation_id uuid not null unique,
  owner_email text not null,
  reviewed_at timestamptz,
  claimed_at timestamptz,
  -- Once it is claimed, the owner lets the support account in for a while.
  support_until timestamptz
);

create table support_activity (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  action text not null,
  target_id uuid,
  created_at timestamptz not null default now()
);
create index on support_activity (workspace_id, created_at);

-- Everybody who belongs to a workspace at this moment.
create view current_members as
select members.*
from members
left join prepared_workspaces on prepared_workspaces.workspace_id = members.workspace_id
where members.role <> 'support'
  or prepared_workspaces.claimed_at is null
  or prepared_workspaces.support_until > now();
