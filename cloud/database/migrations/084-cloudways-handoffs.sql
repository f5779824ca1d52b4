-- The authorization of a Cloudways account for one run. Its sealed key opens one token, and goes with it.
create table cloudways_handoffs (
  run_id uuid primary key,
  id uuid not null,
  hosting_id uuid not null references hostings on delete cascade,
  user_id uuid not null references users on delete cascade,
  sealed_key text,
  expires_at timestamptz not null,
  application jsonb
);
create index cloudways_handoffs_hosting on cloudways_handoffs (hosting_id);
