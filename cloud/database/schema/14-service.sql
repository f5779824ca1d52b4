create table service_settings (
  name text primary key,
  value text not null
);

-- The running instances of the service, and by which address they reach each other.
create table service_instances (
  id uuid primary key,
  address text not null,
  seen_at timestamptz not null default now()
);

-- What must not be done twice at the same time, on whichever instance.
create table running_work (
  key text primary key,
  holder uuid not null,
  until timestamptz not null
);

-- What a request did, so that its repetition after a lost answer does nothing.
create table answered_requests (
  id uuid primary key,
  user_id uuid not null references users on delete cascade,
  answer jsonb not null,
  created_at timestamptz not null default now()
);

-- What people have written to support. Each goes on by mail to whoever answers there.
create table support_messages (
  -- The reference that its sender is told.
  id uuid primary key default gen_random_uuid(),
  -- A message outlives the account that it came from.
  user_id uuid references users on delete set null,
  -- Made by the sender's app, which repeats what it got no answer to.
  request_id uuid not null,
  email text not null,
  category text not null,
  message text not null,
  attachments jsonb not null,
  diagnostics jsonb,
  created_at timestamptz not null default clock_timestamp(),
  mailed_at timestamptz,
  mail_tries integer not null default 0,
  mail_due timestamptz not null default now(),
  unique (user_id, request_id)
);
create index support_messages_waiting on support_messages (mail_due) where mailed_at is null;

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

-- How often a screen was shown and a control was used on a day, by nobody in particular.
create table usage_counts (
  day date not null,
  surface text not null,
  screen text not null,
  -- Empty for a look at the screen.
  action text not null,
  count integer not null,
  primary key (day, surface, screen, action)
);
