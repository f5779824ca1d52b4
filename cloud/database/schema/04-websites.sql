create table websites (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  hosting_id uuid not null references hostings on delete cascade,
  name text not null,
  url text not null,
  status text not null default 'not-connected',
  -- What it was before it was disabled.
  former_status text,
  kind text not null default '',
  platform text,
  platform_version text,
  identified_by text,
  identification_confidence text,
  address_proof text,
  runtime text,
  architecture text,
  capabilities jsonb not null default '[]',
  verified_at timestamptz,
  last_check_at timestamptz,
  last_check_error text,
  verification jsonb not null default '{}',
  connection jsonb not null default '{}',
  study_status text not null default 'none',
  study_revision text,
  studied_at timestamptz,
  production_site_id uuid references websites on delete set null,
  staging_detached_at timestamptz,
  lifecycle_revision integer not null default 1,
  created_at timestamptz not null default clock_timestamp(),
  -- Nothing while it was not studied, or was only looked over.
  study_method text,
  -- The repository that brings nothing there by itself: Actions wait for that only until it is known.
  undeployed text
);
create index websites_workspace on websites (workspace_id);
create index websites_hosting on websites (hosting_id);
create index websites_production on websites (production_site_id);

-- Only restoring brings a disabled website back: what is changed or found out meanwhile counts from then on.
create function keep_disabled() returns trigger language plpgsql as $$
begin
  new.former_status := new.status;
  new.status := 'disabled';
  return new;
end
$$;
create trigger keep_disabled before update on websites for each row
  when (
    old.status = 'disabled'
    and new.status <> 'disabled'
    and new.lifecycle_revision = old.lifecycle_revision
  )
  execute function keep_disabled();

-- On which server of its hosting a website lies.
create table site_environments (
  site_id uuid primary key references websites on delete cascade,
  server_id uuid not null references hosting_servers on delete cascade,
  environment text not null,
  revision integer not null default 1,
  site_path text
);

-- Server access of a website's own.
create table website_grants (
  site_id uuid primary key references websites on delete cascade,
  state text not null,
  enforcement text not null,
  revision integer not null default 1,
  server_id uuid references hosting_servers on delete set null
);

-- The login that serves one website alone. It counts once its state is "verified".
create table website_keys (
  site_id uuid primary key references websites on delete cascade,
  state text not null,
  -- The folders of other accounts that let it read them.
  reaches text,
  reason text,
  checked_at timestamptz,
  revision integer not null default 1,
  username text,
  public_key text,
  -- Its private half, sealed.
  sealed text,
  -- It was judged by what was on its server then. Once something else is there, it lets in nobody who has this website
  -- alone until somebody has looked again, which is due at this time.
  look_again_at timestamptz(3)
);

-- The keys of websites that have left their server, until they are taken from there.
create table keys_to_withdraw (
  id uuid primary key default gen_random_uuid(),
  -- What still runs there, and needs them.
  commands uuid[] not null,
  -- Where the key lies, and by which login it is taken back.
  sealed text not null,
  created_at timestamptz not null default now(),
  -- How often the server has refused. It is asked again after twice as long each time.
  refusals integer not null default 0
);

-- Websites on a server where no login opens them alone: agents work there by one that opens others, too.
create view websites_without_login as
select id
from websites
where verification ->> 'sitePath' is not null
  and exists (
    select from hosting_secrets
    left join site_environments on site_id = websites.id
    where hosting_secrets.hosting_id = websites.hosting_id
      and (hosting_secrets.server_id is null or hosting_secrets.server_id = site_environments.server_id)
  )
  and not exists (select from website_keys where site_id = websites.id and state = 'verified')
  and not exists (
    select from website_grants
    where site_id = websites.id
      and enforcement = 'provider-account'
      and state in ('active', 'rotating')
  );

-- Where a website lies: one WordPress may stand in two workspaces. A folder alone is none, as accounts of one server
-- may each have it. What has not been found on a server is a place of its own.
create function place_of_website(site uuid) returns text language sql stable as $$
  select coalesce(
    coalesce(
      connection #>> array['admHostKeys', server_id::text, 'fingerprint'],
      connection #>> array['godaddy', 'servers', server_id::text, 'fingerprint'],
      connection #>> array['sitegroundAccess', 'servers', server_id::text, 'fingerprint'],
      connection #>> '{ssh,fingerprint}'
    )
    || ' ' || rtrim(verification ->> 'sitePath', '/')
    || ' ' || regexp_replace(
      lower(coalesce(verification ->> 'address', url)), '^https?://(www\.)?|/+$', '', 'g'
    ),
    site::text
  )
  from (
    select hostings.connection, websites.verification, url, server_id
    from websites
    join hostings on hostings.id = hosting_id
    left join site_environments on site_id = websites.id
    where websites.id = site
  ) as known
$$;

-- What changes on a server puts the logins of all its websites in doubt.
create function doubt_keys(server text) returns void language sql as $$
  update website_keys set look_again_at = clock_timestamp(), reason = null
  where state = 'verified' and split_part(place_of_website(site_id), ' ', 1) = server
$$;

create function doubt_neighbours() returns trigger language plpgsql as $$
begin
  perform doubt_keys(split_part(place_of_website(new.id), ' ', 1));
  return null;
end
$$;
-- At the end of the transaction it is known on which server of its hosting a new website lies.
create constraint trigger doubt_beside_new after insert on websites
  deferrable initially deferred for each row execute function doubt_neighbours();
create constraint trigger doubt_beside_moved after update on websites
  deferrable initially deferred for each row
  when (
    (old.verification ->> 'sitePath', old.hosting_id, old.production_site_id, old.staging_detached_at)
    is distinct from
    (new.verification ->> 'sitePath', new.hosting_id, new.production_site_id, new.staging_detached_at)
  )
  execute function doubt_neighbours();

-- Others were found there that are not in the workspace.
create function doubt_beside_found() returns trigger language plpgsql as $$
begin
  perform doubt_keys(new.connection #>> '{ssh,fingerprint}');
  return null;
end
$$;
create trigger doubt_beside_found after update on hostings for each row
  when (
    old.connection #> '{customDiscovery,lastSuccess,websites}'
    is distinct from new.connection #> '{customDiscovery,lastSuccess,websites}'
  )
  execute function doubt_beside_found();
