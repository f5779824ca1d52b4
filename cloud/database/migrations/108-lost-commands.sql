-- The connection to its server broke while it ran. Only the server knows whether it still does.
alter table server_commands add column is_lost boolean not null default false;

-- The keys of websites that have left their server, until they are taken from there.
create table keys_to_withdraw (
  id uuid primary key default gen_random_uuid(),
  -- What still runs there, and needs them.
  commands uuid[] not null,
  -- Where the key lies, and by which login it is taken back.
  sealed text not null,
  created_at timestamptz not null default now()
);
