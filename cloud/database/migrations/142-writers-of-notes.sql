-- Whose agent has written the note of an event in a conversation. Older ones name nobody.
alter table task_events add column writer_id uuid references users on delete set null;
