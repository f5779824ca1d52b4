-- When an Action was last changed, so that whoever knows the others reads it alone.
alter table tasks add column changed_at timestamptz not null default now();
create function note_change() returns trigger language plpgsql as $$
begin
  new.changed_at := clock_timestamp();
  return new;
end $$;
create trigger note_change before update on tasks for each row execute function note_change();

create index tasks_changed on tasks (workspace_id, changed_at);
create index tasks_listed on tasks (workspace_id, status, site_id) where phase <> 'generate';
