-- By which route changes reach a website, and whether what agents find runs by itself.
create table workflow_settings (
  site_id uuid primary key references websites on delete cascade,
  execute boolean not null default true,
  revision integer not null default 0,
  delivery jsonb not null default '{"mode":"production","stagingSiteId":null,"instructions":""}',
  delivery_revision integer not null default 0
);

-- What a website's branches are called, where somebody has named them. Both are in its one repository.
create table workflow_branches (
  site_id uuid primary key references websites on delete cascade,
  staging text not null,
  production text not null,
  revision integer not null default 1
);

-- A route by which changes reach a website, from the day it was chosen. It counts once it is active.
create table workflow_setups (
  id uuid primary key,
  site_id uuid not null references websites on delete cascade,
  -- Who goes on with it, and on which computer.
  user_id uuid not null references users on delete cascade,
  device_id uuid not null,
  chat_id uuid references chats on delete set null,
  revision integer not null default 1,
  state text not null default 'preparing',
  target jsonb not null,
  assessment jsonb,
  -- Of the setup as it was assessed.
  assessed_revision integer,
  -- Drafts, which nobody works by before the route is active.
  documents jsonb,
  created_at timestamptz not null default clock_timestamp(),
  -- Which start of the app carries it on: a copied computer shares its id with its twin.
  start_id uuid
);
create unique index workflow_setups_pending on workflow_setups (site_id)
  where state in ('preparing', 'attention');
create index workflow_setups_site on workflow_setups (site_id, created_at);
create index workflow_setups_chat on workflow_setups (chat_id);
