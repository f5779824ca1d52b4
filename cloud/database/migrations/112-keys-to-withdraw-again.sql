-- How often a server has refused to give up a former website's key. It is asked again after twice as long each time.
alter table keys_to_withdraw add column refusals integer not null default 0;
