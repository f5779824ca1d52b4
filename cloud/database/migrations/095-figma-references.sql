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
