-- What must not be done twice at the same time, on whichever instance.
create table running_work (
  key text primary key,
  holder uuid not null,
  until timestamptz not null
);
