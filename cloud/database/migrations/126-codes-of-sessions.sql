-- A code that carries somebody into the app ends with the session that has asked for it.
alter table desktop_sign_ins add column session_id uuid references sessions on delete cascade;
create index desktop_sign_ins_session on desktop_sign_ins (session_id);
