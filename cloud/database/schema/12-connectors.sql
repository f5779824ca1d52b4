-- Accounts of outside services.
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
  -- Whose own it is. Nothing for one that the workspace's websites share. It goes with the person's membership.
  user_id uuid,
  checked_at timestamptz,
  foreign key (workspace_id, user_id) references members on delete cascade
);
create unique index on connector_accounts (workspace_id, provider, subject) where user_id is null;
create unique index on connector_accounts (workspace_id, user_id, provider)
  where user_id is not null;

create view shared_accounts as select * from connector_accounts where user_id is null;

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
  expires_at timestamptz not null,
  -- The person connects an account for themselves.
  is_own boolean not null default false,
  -- Who has signed in there, sealed, while the person is asked to whom that account shall belong.
  signed_in text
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

create sequence figma_reference_order;

-- Figma files and frames that people have shared or added for a website.
create table figma_references (
  id uuid primary key default gen_random_uuid(),
  site_id uuid not null references websites on delete cascade,
  file_key text not null,
  -- Empty for a whole file.
  node_id text not null default '',
  title text,
  notes text not null default '',
  notes_in_document boolean not null default false,
  verification text not null default 'unverified',
  verified_at timestamptz,
  source text not null,
  first_seen_at timestamptz not null default now(),
  -- The newest stands first, and so does one that is shared again.
  position bigint not null default nextval('figma_reference_order'),
  -- Its notes wait for whoever shares it again.
  removed boolean not null default false,
  revision integer not null default 1,
  unique (site_id, file_key, node_id)
);
create index figma_references_shown on figma_references (site_id, position) where not removed;

-- The last message with Figma links, which may have held more than are kept.
create table figma_captures (
  site_id uuid primary key references websites on delete cascade,
  found integer not null,
  kept integer not null,
  at timestamptz not null default now()
);
