-- What the service asks a hosting provider's own interface with, sealed like the secrets of servers.
create table provider_tokens (
  hosting_id uuid primary key references hostings on delete cascade,
  sealed text not null,
  expires_at timestamptz
);
