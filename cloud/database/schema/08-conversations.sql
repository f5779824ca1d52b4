create table chats (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid references websites on delete cascade,
  user_id uuid not null references users on delete cascade,
  title text not null,
  onboarding_version text,
  created_at timestamptz not null default clock_timestamp(),
  -- An Action has one conversation, which belongs to it and not to the person who opened it.
  task_id uuid unique,
  -- An agent writes a skill in it.
  drafts_skill boolean not null default false,
  -- From whose page it was begun: its agent works on that hosting.
  hosting_id uuid references hostings on delete set null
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
  created_at timestamptz not null default clock_timestamp(),
  -- Who wrote, where that is not the conversation's owner.
  writer_id uuid references users on delete set null,
  -- Of a person's message: what has become of its reply, also while a computer still writes it.
  reply jsonb,
  -- The conversation from which an agent has handed it on, as that was called then.
  handed_on_from jsonb
);
create index messages_chat on messages (chat_id, position);
create index messages_writer on messages (writer_id) where writer_id is not null;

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

-- The time-limited access of one piece of work to one website.
create table project_runs (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  user_id uuid not null references users on delete cascade,
  site_id uuid not null references websites on delete cascade,
  chat_id uuid references chats on delete cascade,
  renewed_at timestamptz not null default now(),
  -- The caller's own id of it: asked again, it answers the same one while that lives.
  request_id uuid,
  -- Which start of the app works by it: a copied computer shares its id with its twin.
  start_id uuid,
  -- Which reply of the conversation has begun it, by the person's message that it answers.
  incident_id uuid
);
create index project_runs_renewed on project_runs (renewed_at);
create unique index project_runs_request on project_runs (user_id, request_id);

-- Every command, shell and file transfer that was ever begun, so that none runs a second time.
create table ssh_channels (
  id uuid primary key,
  run_id uuid not null references project_runs on delete cascade,
  -- The instance of the service at which it is open.
  instance_id uuid
);
create index ssh_channels_run on ssh_channels (run_id);

-- What an agent has had the app do for a person, so that a repeated request finds what came of it.
create table app_operations (
  user_id uuid not null references users on delete cascade,
  request_id uuid not null,
  -- Of all that was asked for: the same id stands for nothing else.
  body_hash text not null,
  created_at timestamptz not null default now(),
  -- It may hold what a command has read on a website's server, or an invitation's link. Nothing while it is under way.
  sealed_outcome text,
  primary key (user_id, request_id)
);

-- What agents have learned around an obstacle: once for the person, and once in general, without names.
create table discoveries (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references users on delete cascade,
  site_id uuid references websites on delete set null,
  kind text not null,
  outcome text not null,
  title text not null,
  procedure text,
  environment jsonb not null default '{}',
  client jsonb not null default '{}',
  personal text not null,
  generalized text not null,
  created_at timestamptz not null default clock_timestamp()
);
create index discoveries_user on discoveries (user_id, created_at);
