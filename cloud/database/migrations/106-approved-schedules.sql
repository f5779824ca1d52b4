-- What its person has approved: the skill or the Action, and an Action's order word for word.
alter table schedules add column approved jsonb;

update schedules set approved = jsonb_build_object('id', skill_id)
where kind = 'saved' and skill_id is not null;

update schedules set approved = jsonb_build_object(
  'id', task_id, 'title', title, 'details', details, 'acceptance', acceptance, 'risks', risks
)
from tasks where tasks.id = task_id and kind = 'saved';
