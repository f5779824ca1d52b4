-- What is found again in other words belongs to the first Action about the same thing.
alter table tasks add column about uuid;
-- Why an Action that people had decided about needs their approval once more.
alter table tasks add column returned jsonb;
