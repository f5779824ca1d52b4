-- Which server of its hosting a command runs on, where that has an access of its own.
alter table server_commands add column server_id uuid references hosting_servers on delete set null;
