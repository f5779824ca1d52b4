-- Who has written what a save brings, and in which order the saves came. Older ones name nobody. The id outlasts the account.
alter table repository_saves
  add column writer_id uuid,
  add column position bigint generated always as identity;

-- How far people have read what others write for the agents of a website.
create table read_repositories (
  repository_id uuid not null references repositories on delete cascade,
  user_id uuid not null references users on delete cascade,
  position bigint not null,
  primary key (repository_id, user_id)
);
