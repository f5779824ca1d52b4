-- Links that lead out of a website's account, so that no backup holds what is behind them. Those that nobody has accepted
-- go with the first backup that no longer meets them.
create table website_links (
  site_id uuid not null references websites on delete cascade,
  path text not null,
  place text not null,
  accepted_by uuid references users on delete set null,
  accepted_at timestamptz,
  primary key (site_id, path, place)
);
