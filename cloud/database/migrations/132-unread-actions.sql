-- An app gives back what only a newer one can read, and is not offered it again.
alter table runner_devices add column app_version text;
alter table task_attempts add column unread_by text;
