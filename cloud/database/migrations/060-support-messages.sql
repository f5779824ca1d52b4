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
