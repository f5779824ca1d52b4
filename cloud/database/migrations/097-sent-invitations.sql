-- How many invitations somebody has sent until that time.
create table sent_invitations (
  user_id uuid primary key references users on delete cascade,
  count integer not null,
  until timestamptz not null
);
