-- A website's own login was judged by what was on its server then. Once something else is there, it lets in nobody who has
-- this website alone until somebody has looked again, which is due at this time.
alter table website_keys add column look_again_at timestamptz(3);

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
