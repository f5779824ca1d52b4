-- The reply that has begun an update goes on with it, however often it asks.
alter table studies add column update_run_id uuid;
