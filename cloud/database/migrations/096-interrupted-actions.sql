-- What an attempt is remembered by when it ends early: its access to the website, the last message in which it told of
-- itself, and the backup that was made before it changed anything.
alter table task_attempts add column run_id uuid;
alter table task_attempts add column message_id uuid;
alter table task_attempts add column backup jsonb;
-- It has handed over what it was to do. Said again, the same is no news.
alter table task_attempts add column delivered boolean not null default false;
create index task_attempts_run on task_attempts (run_id) where run_id is not null;

-- What attempts have run on websites' servers. It outlives their access, as the commands themselves may.
create table attempt_commands (
  id uuid primary key,
  attempt_id uuid not null references task_attempts on delete cascade,
  -- Which instance of the service runs it.
  instance_id uuid,
  ended_at timestamptz
);
create index attempt_commands_attempt on attempt_commands (attempt_id);
create index attempt_commands_running on attempt_commands (id) where ended_at is null;

-- How much of the work is on its website, once an attempt at it has ended.
alter table tasks add column live jsonb;
