-- What the desktop app copies a website from. The content lies in a folder of the export's id, and goes with its
-- release; the row stays, so that nothing else is ever handed out under the same id.
create table website_exports (
  id uuid primary key,
  site_id uuid not null references websites on delete cascade,
  user_id uuid not null references users on delete cascade,
  binding text not null,
  state text not null default 'running',
  -- Why it was interrupted.
  error text,
  manifest jsonb,
  asked_at timestamptz not null default now()
);
