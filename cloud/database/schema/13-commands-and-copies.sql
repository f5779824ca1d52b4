-- What runs, and has run, on websites' servers. A command may outlive its access, its conversation and its website.
create table server_commands (
  id uuid primary key,
  workspace_id uuid not null references workspaces on delete cascade,
  hosting_id uuid references hostings on delete set null,
  -- Without one it may touch every website of its hosting.
  site_id uuid references websites on delete set null,
  user_id uuid not null references users on delete cascade,
  -- For which work. Without any it was a terminal's.
  chat_id uuid references chats on delete set null,
  attempt_id uuid references task_attempts on delete set null,
  run_id uuid,
  -- Sealed, for as long as somebody may have to be told of it.
  command text,
  -- Which instance of the service runs it.
  instance_id uuid,
  begun_at timestamptz not null default now(),
  -- Since when nobody stands by it: its computer is away, or it is being ended.
  left_at timestamptz,
  ended_at timestamptz,
  exit_code integer,
  -- It was asked to end, and puts back what it has begun.
  putting_back boolean not null default false,
  -- The connection to its server broke while it ran. Only the server knows whether it still does.
  is_lost boolean not null default false,
  -- It brings a website back from its backup, and nothing else may change the website meanwhile.
  brings_back boolean not null default false,
  -- Where that server has an access of its own.
  server_id uuid references hosting_servers on delete set null,
  -- For which reply of the conversation, by the person's message that it answers.
  incident_id uuid,
  -- How the website stands that it brings back, as its server has said, and when that was asked last.
  website_state text,
  looked_at timestamptz,
  -- Of which time the backup is: what was done since may be undone with it.
  backup_at timestamptz,
  undoes_work boolean not null default false,
  -- It leaves the rest of the website as it is.
  brings_part boolean not null default false
);
create index server_commands_running on server_commands (site_id) where ended_at is null;
create index server_commands_attempt on server_commands (attempt_id);
create index server_commands_chat on server_commands (chat_id);
create index server_commands_restoring on server_commands (site_id) where brings_back;
create index server_commands_undoing on server_commands (site_id) where undoes_work;

-- What the desktop app copies a website from. The content lies in a folder of the export's id, and goes with its
-- release; the row stays, so that nothing else is ever handed out under the same id.
create table website_exports (
  id uuid primary key,
  site_id uuid not null references websites on delete cascade,
  user_id uuid not null references users on delete cascade,
  binding text not null,
  state text not null default 'running',
  -- Why it was interrupted.
  error text,
  manifest jsonb,
  asked_at timestamptz not null default now(),
  -- Which instance of the service makes it.
  instance_id uuid,
  -- How far it is, for whoever asks another instance.
  progress jsonb
);

-- Links that lead out of a website's account, so that no backup holds what is behind them. Those that nobody has accepted
-- go with the first backup that no longer meets them.
create table website_links (
  site_id uuid not null references websites on delete cascade,
  path text not null,
  place text not null,
  accepted_by uuid references users on delete set null,
  accepted_at timestamptz,
  primary key (site_id, path, place)
);
