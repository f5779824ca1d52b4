-- A conversation in which an agent writes a skill.
alter table chats add column drafts_skill boolean not null default false;

-- Which text of the library a copy has, so that a newer one is noticed.
alter table skills add column package_hash text;
create index tasks_skill on tasks ((source -> 'skill' ->> 'id'));

-- What the last save of a website's settings for a skill said, by its hash: repeated after a lost answer, it changes
-- nothing.
alter table site_skills add column last_save text;

-- The folder of a GitHub repository in which a website's own skill is edited, too.
create table skill_sources (
  skill_id uuid primary key references skills on delete cascade,
  owner text not null,
  name text not null,
  branch text not null,
  path text not null,
  revision integer not null default 1,
  error text,
  synced_version integer,
  checked_at timestamptz,
  -- The commit whose folder equals the synced version.
  head text,
  auto_sync boolean not null default true,
  -- Whose GitHub account reaches the repository.
  user_id uuid not null references users on delete cascade
);
create index skill_sources_user on skill_sources (user_id);
