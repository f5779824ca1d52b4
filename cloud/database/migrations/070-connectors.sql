-- Accounts of outside services that a workspace shares among its websites.
create table connector_accounts (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  provider text not null,
  -- How the outside service names the account, so that it never stands here twice.
  subject text not null,
  label text not null,
  -- Sealed. Nothing once the outside service has refused them.
  tokens text,
  connected_at timestamptz not null default now(),
  revision integer not null default 1,
  unique (workspace_id, provider, subject)
);

-- Somebody signs in to an outside service, in a browser that may know nothing of Trellane.
create table connector_attempts (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  user_id uuid not null references users on delete cascade,
  provider text not null,
  -- The account to be connected again, as it was then. It may have gone since.
  account_id uuid,
  account_revision integer,
  -- Says whose attempt it is to whoever comes back with it, once.
  state_hash text unique,
  -- Sealed.
  verifier text not null,
  status text not null default 'pending',
  code text,
  label text,
  expires_at timestamptz not null
);

-- What an account offered when it was last asked.
create table connector_resources (
  account_id uuid primary key references connector_accounts on delete cascade,
  items jsonb not null,
  complete boolean not null,
  fetched_at timestamptz not null,
  -- The last attempt to renew the list found no readable one.
  failed boolean not null default false
);

-- What a website uses. The names stay readable when the account has gone.
create table connector_bindings (
  site_id uuid not null references websites on delete cascade,
  provider text not null,
  state text not null,
  account_id uuid references connector_accounts on delete set null,
  account_label text,
  resource_id text,
  resource_name text,
  notes text not null default '',
  revision integer not null default 1,
  primary key (site_id, provider)
);
create index connector_bindings_account on connector_bindings (account_id);
