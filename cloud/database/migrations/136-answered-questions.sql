-- The question of an Action's worker that people's words answer; empty where it asked nothing.
alter table task_inputs add column question_id text;
