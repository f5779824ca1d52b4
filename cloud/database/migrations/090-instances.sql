-- The running instances of the service, and by which address they reach each other.
create table service_instances (
  id uuid primary key,
  address text not null,
  seen_at timestamptz not null default now()
);

-- Where a command's channel is open. Older channels are gone by now.
alter table ssh_channels add column instance_id uuid;

-- Who makes an export.
alter table website_exports add column instance_id uuid;

-- Wrong passwords, by what tells one account's guesser from the next.
create table failed_sign_ins (
  key text primary key,
  count integer not null,
  until timestamptz not null
);
create index on failed_sign_ins (until);

-- Kept by the library that signs people in.
create table rate_limits (
  id uuid primary key default gen_random_uuid(),
  key text not null unique,
  count integer not null,
  last_request bigint not null
);
