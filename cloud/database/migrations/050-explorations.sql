-- What an exploration has seen on a hosting's server so far, by the access that it was seen with.
create table exploration_observations (
  exploration_id uuid not null,
  request_id uuid not null,
  hosting_id uuid not null references hostings on delete cascade,
  position integer generated always as identity,
  source_revision text not null,
  asked jsonb not null,
  found jsonb not null,
  primary key (exploration_id, request_id)
);
create index exploration_observations_hosting on exploration_observations (hosting_id);
