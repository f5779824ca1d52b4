-- Whoever adds a hosting works on it, and nobody has let them in there.
alter table resource_grants add column is_given boolean not null default true;
