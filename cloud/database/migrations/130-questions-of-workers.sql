-- What the AI of an Action's worker asks of people at this moment.
alter table task_attempts add column question jsonb;
