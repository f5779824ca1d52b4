-- What conversations have asked hosting providers for. Changes wait until a person confirms them.
create table provider_requests (
  id uuid primary key default gen_random_uuid(),
  hosting_id uuid not null references hostings on delete cascade,
  -- For whom the agent asked. The same request of theirs, sent again, finds this one.
  user_id uuid not null references users on delete cascade,
  request_id uuid not null,
  tool text not null,
  -- As they were asked for, also in their order.
  arguments json not null,
  state text not null
    check (state in ('pending', 'running', 'done', 'failed', 'unknown', 'declined', 'expired')),
  error text,
  result jsonb,
  created_at timestamptz not null default now(),
  unique (user_id, request_id)
);
create index on provider_requests (hosting_id, created_at);
