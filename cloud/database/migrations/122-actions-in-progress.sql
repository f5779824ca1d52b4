-- Every computer that asks for work looks among all Actions for those whose work has ended without a word.
create index tasks_in_progress on tasks (id) where status = 'in_progress';
