-- What a person may do on one hosting or one website, whatever their role.
create table resource_grants (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  user_id uuid not null references users on delete cascade,
  hosting_id uuid references hostings on delete cascade,
  site_id uuid references websites on delete cascade,
  access text not null,
  created_at timestamptz not null default clock_timestamp(),
  -- Whoever adds a hosting works on it, and nobody has let them in there.
  is_given boolean not null default true,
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
  created_at timestamptz not null default clock_timestamp(),
  -- They may ask once more, when the answer to the first request was lost.
  used_by uuid references users on delete cascade,
  -- Nobody for those that the service itself has sent.
  sent_by uuid references users on delete cascade
);
create index invitations_workspace on invitations (workspace_id);
create index invitations_sender on invitations (sent_by);

-- How many invitations somebody has sent until that time.
create table sent_invitations (
  user_id uuid primary key references users on delete cascade,
  count integer not null,
  until timestamptz not null
);

-- Leads somebody who has registered in the browser on into the app.
create table registration_handoffs (
  id uuid primary key,
  user_id uuid not null references users on delete cascade,
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid references websites on delete cascade,
  acknowledged boolean not null default false,
  created_at timestamptz not null default now()
);
