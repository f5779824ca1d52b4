-- What an Action's agent has asked of people, and their answer for its next attempt.
alter table tasks add column question jsonb;

-- Looks at a website change nothing there, and stand among Actions only while one has asked something.
alter table tasks add column is_listed boolean not null generated always as (
  phase <> 'generate' or status = 'waiting_for_user' and question is not null
) stored;
create index tasks_standing on tasks (workspace_id, status, site_id) where is_listed;
