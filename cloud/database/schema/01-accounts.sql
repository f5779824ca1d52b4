create table users (
  id uuid primary key default gen_random_uuid(),
  name text not null,
  email text not null unique,
  email_verified boolean not null,
  image text,
  learning_consent boolean,
  learning_consent_source text,
  github_login text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);

-- This table and the next three belong to the library that signs people in.
create table sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references users on delete cascade,
  token text not null unique,
  expires_at timestamptz not null,
  ip_address text,
  user_agent text,
  created_at timestamptz not null,
  updated_at timestamptz not null
);
create index sessions_user on sessions (user_id);

create table credentials (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references users on delete cascade,
  account_id text not null,
  provider_id text not null,
  password text,
  access_token text,
  refresh_token text,
  id_token text,
  access_token_expires_at timestamptz,
  refresh_token_expires_at timestamptz,
  scope text,
  created_at timestamptz not null,
  updated_at timestamptz not null
);
create index credentials_user on credentials (user_id);

-- By which links from mails are good.
create table verifications (
  id uuid primary key default gen_random_uuid(),
  identifier text not null,
  value text not null,
  expires_at timestamptz not null,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
create index verifications_identifier on verifications (identifier);

create table rate_limits (
  id uuid primary key default gen_random_uuid(),
  key text not null unique,
  count integer not null,
  last_request bigint not null
);

-- One code that a signed-in browser hands to the desktop app. It ends with the session that has asked for it.
create table desktop_sign_ins (
  code_hash text primary key,
  user_id uuid not null references users on delete cascade,
  code_challenge text not null,
  state text not null,
  expires_at timestamptz not null,
  session_id uuid references sessions on delete cascade
);
create index desktop_sign_ins_session on desktop_sign_ins (session_id);

-- Wrong passwords, by what tells one account's guesser from the next.
create table failed_sign_ins (
  key text primary key,
  count integer not null,
  until timestamptz not null
);
create index on failed_sign_ins (until);

-- From where a person has signed in: who guesses their password elsewhere does not lock them out here.
create table known_addresses (
  user_id uuid not null references users on delete cascade,
  address text not null,
  primary key (user_id, address)
);
