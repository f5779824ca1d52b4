-- An access that has worked and is then refused notes since when, and is tried again. Of those that were refused before, the
-- identity of their server has stayed, which nobody had to confirm anew.
do $$
declare
  refused record;
begin
  for refused in
    select id, path, jsonb_build_object('refusedAt', since, 'triedAt', since) as noted
    from hostings
    cross join lateral (
      select array['ssh'] as path where verified_at is not null
      union all
      select array['admHostKeys', server]
      from jsonb_object_keys(connection -> 'admHostKeys') as server
      union all
      select array[kind, 'servers', server]
      from unnest(array['godaddy', 'sitegroundAccess']) as kind,
        jsonb_object_keys(connection #> array[kind, 'servers']) as server
    ) as accesses
    cross join lateral (
      -- Its websites were disconnected with it.
      select to_char(
        coalesce(max(last_check_at), now()) at time zone 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"'
      ) as since
      from websites where hosting_id = hostings.id and status = 'not-connected'
    ) as lost
    where connection #> path ? 'fingerprint'
      and not connection #> path ?| array['verifiedAt', 'refusedAt', 'pendingFingerprint']
  loop
    update hostings
    set connection = jsonb_set(connection, refused.path, connection #> refused.path || refused.noted)
    where id = refused.id;
  end loop;
end
$$;
