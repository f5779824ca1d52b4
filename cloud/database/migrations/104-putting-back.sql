-- It was asked to end, and puts back what it has begun.
alter table server_commands add column putting_back boolean not null default false;
