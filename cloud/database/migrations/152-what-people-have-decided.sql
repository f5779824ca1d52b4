-- What is found again in other words belongs to the first Action about the same thing.
alter table tasks add column about uuid;
-- Why an Action that people had decided about needs their approval once more.
alter table tasks add column returned jsonb;

-- What can't be done says why wherever it stands.
update tasks set error = (
  select nullif(details->>'note', '') from task_events
  where task_id = tasks.id and kind = 'impossible' order by position desc limit 1
) where status = 'impossible' and error is null;

-- A homepage that visitors got before the work and do not get afterwards has failed its check.
alter table task_attempts add column answered boolean;

-- Whoever brings a website back undoes what was done there since the backup.
alter table server_commands add column backup_at timestamptz;
alter table server_commands add column undoes_work boolean not null default false;
create index server_commands_undoing on server_commands (site_id) where undoes_work;
