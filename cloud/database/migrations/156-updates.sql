-- What an agent says that an Action updates: each plugin or theme, PHP or WordPress itself, and to which version.
alter table tasks add column updates jsonb;
