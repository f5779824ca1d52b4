-- Which files an attempt has brought to its website.
update task_attempts set source =
  coalesce(task_attempts.source, jsonb_build_object(
    'repository', delivery #> '{artifact,repository}',
    'revision', delivery #> '{artifact,revision}'
  )) || jsonb_build_object(
    'paths', jsonb_path_query_array(delivery, '$.artifact.files[*].path')
      || coalesce(delivery #> '{artifact,removed}', '[]')
  )
from tasks
where tasks.id = task_id and task_attempts.phase = 'execute' and delivery -> 'artifact' is not null;
