-- How a command ended whose computer may have gone before it.
alter table attempt_commands add column exit_code integer;
