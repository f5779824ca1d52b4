-- The models that the computer's AI tools offered when it last asked for work. A tool that it has not told of is missing.
alter table runner_devices add column models jsonb not null default '{}';
