-- How the website was last studied; nothing while it was not, or was only looked over.
alter table websites add column study_method text;

create table studies (
  site_id uuid primary key references websites on delete cascade,
  purpose text not null default 'study',
  phase text not null default 'basic',
  -- Each with how deep it goes, and what it said when that was recorded.
  documents jsonb not null,
  -- Of the coverage as an agent has read it last.
  receipt uuid not null default gen_random_uuid(),
  -- Get started has two checks made between Basic and Full, so another reply goes on.
  onboarding boolean not null default false,
  basic_run_id uuid
);
