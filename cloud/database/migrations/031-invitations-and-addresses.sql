-- Whoever joined by an invitation may ask once more, when the answer to the first request was lost.
alter table invitations add column used_by uuid references users on delete cascade;
-- Nobody for those that the service itself has sent.
alter table invitations add column sent_by uuid references users on delete cascade;
create index invitations_sender on invitations (sent_by);

-- From where a person has signed in: who guesses their password elsewhere does not lock them out here.
create table known_addresses (
  user_id uuid not null references users on delete cascade,
  address text not null,
  primary key (user_id, address)
);
