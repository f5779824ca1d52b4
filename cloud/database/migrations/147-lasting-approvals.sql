-- Whether all colleagues' computers followed whoever approved an Action then. That lasts when they leave.
alter table task_events add column is_followed boolean not null default false;
