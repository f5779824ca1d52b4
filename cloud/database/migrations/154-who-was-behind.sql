-- Who was behind an event of an Action. Those of instances of the version before say it by their note, or by having none.
update task_events set details = details || '{"behind": "Schedule"}'
where kind = 'generated' and details->>'note' is null and task_id in (
  select task_id from schedule_runs join tasks on tasks.id = task_id where phase = 'generate'
);
alter table task_events add column behind text generated always as (coalesce(
  details->>'behind',
  case
    when details->>'note' in ('Schedule', 'Run now', 'Auto-run') then details->>'note'
    when kind = 'progress' then 'person'
    when details->>'note' is null
      and kind in ('generated', 'queued', 'approve', 'retry', 'decline') then 'person'
  end
)) stored;
