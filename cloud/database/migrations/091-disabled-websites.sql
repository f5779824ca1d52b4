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
