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
  created_at timestamptz not null default clock_timestamp()
);
create unique index workflow_setups_pending on workflow_setups (site_id)
  where state in ('preparing', 'attention');
create index workflow_setups_site on workflow_setups (site_id, created_at);
create index workflow_setups_chat on workflow_setups (chat_id);
