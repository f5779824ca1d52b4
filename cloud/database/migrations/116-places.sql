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

-- One Action at a time changes a website, whichever workspace it belongs to.
alter table task_attempts add column place text;
create function note_place() returns trigger language plpgsql as $$
begin
  new.place := place_of_website(new.site_id);
  return new;
end $$;
create trigger note_place before insert on task_attempts for each row execute function note_place();
create unique index task_attempts_changing_place on task_attempts (place)
  where ended_at is null and phase = 'execute';
