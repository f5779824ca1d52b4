-- How the website stands that a command brings back from its backup, as its server has said, and when that was asked last.
alter table server_commands add column website_state text;
alter table server_commands add column looked_at timestamptz;
update server_commands set website_state = 'back' where brings_back and exit_code = 0;
create index server_commands_restoring on server_commands (site_id) where brings_back;
