-- What is found again after its repair makes a new Action, which knows when the same was mended before.
alter table tasks add column mended_before jsonb;

-- Only a look that began after the repair has seen that. Of the earlier ones nobody knows.
alter table task_attempts add column claimed_at timestamptz;
alter table task_attempts alter column claimed_at set default clock_timestamp();
