-- Until when the AI tools of a computer are at their limits.
alter table runner_devices add column limits jsonb not null default '{}';

-- How the Action stood before the attempt, to wait again as before where its AI had no time for it.
alter table task_attempts add column former jsonb;
