-- What has ended of the AI accounts on a computer: nothing works with them before their person has mended that.
alter table runner_devices add column ended jsonb not null default '{}';
