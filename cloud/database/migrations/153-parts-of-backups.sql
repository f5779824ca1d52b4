-- A part of a website that comes back leaves the rest as it is.
alter table server_commands add column brings_part boolean not null default false;
