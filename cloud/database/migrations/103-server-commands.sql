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
  exit_code integer
);
create index server_commands_running on server_commands (site_id) where ended_at is null;
create index server_commands_attempt on server_commands (attempt_id);
create index server_commands_chat on server_commands (chat_id);

insert into server_commands
  (id, workspace_id, hosting_id, site_id, user_id, attempt_id, run_id, instance_id, begun_at, left_at, ended_at, exit_code)
select attempt_commands.id, websites.workspace_id, websites.hosting_id, websites.id, task_attempts.user_id,
  task_attempts.id, task_attempts.run_id, attempt_commands.instance_id, task_attempts.seen_at,
  case when attempt_commands.ended_at > task_attempts.ended_at then task_attempts.ended_at end,
  attempt_commands.ended_at, attempt_commands.exit_code
from attempt_commands
join task_attempts on task_attempts.id = attempt_id
join websites on websites.id = task_attempts.site_id;

-- The conversation whose agent carries an Action out, where no worker does, and since when.
alter table tasks add column taken_up_in uuid references chats on delete set null;
alter table tasks add column taken_up_at timestamptz;
update tasks set taken_up_in = conversation_id, taken_up_at = now()
where status = 'in_progress' and conversation_id is not null and not waiting;
