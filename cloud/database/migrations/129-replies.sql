-- Which reply of a conversation has begun it, by the person’s message that it answers. None where an older app or service
-- did not say so.
alter table project_runs add column incident_id uuid;
alter table server_commands add column incident_id uuid;
alter table tasks add column incident_id uuid;
update tasks set incident_id = (
  select id from messages
  where chat_id = taken_up_in and role = 'user' and created_at <= taken_up_at
  order by position desc limit 1
)
where status = 'in_progress' and taken_up_in is not null;
