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
