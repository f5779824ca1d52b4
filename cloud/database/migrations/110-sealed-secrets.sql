-- Whether this instance knows what signs the sessions under the server key. Builds before this one need it in plain text.
alter table service_instances add column seals_secrets boolean not null default false;

-- In place of "outcome": it may hold what a command has read on a website's server, or an invitation's link.
alter table app_operations add column sealed_outcome text;
