-- What an agent has had the app do for a person, so that a repeated request finds what came of it.
create table app_operations (
  user_id uuid not null references users on delete cascade,
  request_id uuid not null,
  -- Of all that was asked for: the same id stands for nothing else.
  body_hash text not null,
  -- Null while it is under way.
  outcome jsonb,
  created_at timestamptz not null default now(),
  primary key (user_id, request_id)
);

-- What agents have learned around an obstacle: once for the person, and once in general, without names.
create table discoveries (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references users on delete cascade,
  site_id uuid references websites on delete set null,
  kind text not null,
  outcome text not null,
  title text not null,
  procedure text,
  environment jsonb not null default '{}',
  client jsonb not null default '{}',
  personal text not null,
  generalized text not null,
  created_at timestamptz not null default clock_timestamp()
);
create index discoveries_user on discoveries (user_id, created_at);
