-- The time-limited access of one piece of work to one website.
create table project_runs (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  user_id uuid not null references users on delete cascade,
  site_id uuid not null references websites on delete cascade,
  chat_id uuid references chats on delete cascade,
  renewed_at timestamptz not null default now()
);
create index project_runs_renewed on project_runs (renewed_at);
