-- Looks at websites stand among Actions until they have ended, too.
create index tasks_looking on tasks (workspace_id)
  where phase = 'generate' and status in ('queued', 'in_progress') and error is null;
