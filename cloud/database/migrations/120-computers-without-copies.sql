-- Some computers keep no copies of websites: they make no backup, and can't begin on one.
alter table runner_devices add column keeps_copies boolean not null default true;
