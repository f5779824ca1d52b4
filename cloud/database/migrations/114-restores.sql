-- It brings a website back from its backup, and nothing else may change the website meanwhile.
alter table server_commands add column brings_back boolean not null default false;
