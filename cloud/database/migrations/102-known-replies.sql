-- Of a person's message: what has become of its reply, also while a computer still writes it.
alter table messages add column reply jsonb;
