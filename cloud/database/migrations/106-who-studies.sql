-- The access of the reply that goes on with a website's Study.
alter table studies add column run_id uuid;
