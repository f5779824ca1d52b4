-- The login that serves one website alone. It counts once its state is "verified".
alter table website_keys
  add column revision integer not null default 1,
  add column username text,
  add column public_key text,
  -- Its private half, sealed.
  add column sealed text;
