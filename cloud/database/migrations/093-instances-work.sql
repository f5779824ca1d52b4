-- How far an export is, for whoever asks another instance.
alter table website_exports add column progress jsonb;

-- Websites on which an instance still runs a command whose desktop has gone.
alter table service_instances add column busy_sites jsonb not null default '[]';
