-- Failures of the app that agents have met. The person alone sends a report, and reads it before.
create table problem_reports (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references users on delete cascade,
  -- What was sent outlives its conversation.
  chat_id uuid references chats on delete set null,
  -- The person's message that the agent answered.
  incident_id uuid not null,
  details jsonb not null,
  version text not null,
  dismissed boolean not null default false,
  diagnostics jsonb,
  reference uuid,
  created_at timestamptz not null default clock_timestamp(),
  unique (user_id, incident_id, version)
);
create index problem_reports_chat on problem_reports (chat_id);
