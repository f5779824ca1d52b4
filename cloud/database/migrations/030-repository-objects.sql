-- How many objects the history holds at most; unknown until they are counted by the next save.
alter table repositories add column objects integer;
