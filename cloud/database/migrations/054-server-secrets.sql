-- A hosting may have several servers. Each may have an access of its own; the hosting's own belongs to none of them.
alter table hosting_secrets
  drop constraint hosting_secrets_pkey,
  add column server_id uuid references hosting_servers on delete cascade,
  add constraint hosting_secrets_access unique nulls not distinct (hosting_id, server_id);
