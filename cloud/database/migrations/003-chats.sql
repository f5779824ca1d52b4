create table chats (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid references websites on delete cascade,
  user_id uuid not null references users on delete cascade,
  title text not null,
  onboarding_version text,
  created_at timestamptz not null default clock_timestamp()
);
create index chats_owner on chats (workspace_id, user_id, created_at);
create index chats_site on chats (site_id);

create table messages (
  id uuid primary key,
  chat_id uuid not null references chats on delete cascade,
  -- The order of saving.
  position bigint generated always as identity,
  role text not null,
  content text not null,
  provider text,
  model text,
  status text not null,
  tool_activity jsonb not null default '[]',
  created_at timestamptz not null default clock_timestamp()
);
create index messages_chat on messages (chat_id, position);

create table message_images (
  message_id uuid not null references messages on delete cascade,
  id uuid not null,
  position integer not null,
  name text not null,
  bytes integer not null,
  png bytea not null,
  svg_source text,
  primary key (message_id, id)
);
