-- The conversation in which a person had the Action recorded.
alter table tasks add column conversation_id uuid references chats on delete set null;
create index tasks_conversation on tasks (conversation_id) where conversation_id is not null;
