-- Whoever begins a conversation from a hosting's page has its agent work on that hosting.
alter table chats add column hosting_id uuid references hostings (id) on delete set null;
