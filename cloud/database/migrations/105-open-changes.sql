-- What an Action has committed to the website's repository, and nobody has published or taken back. Unknown where it waits
-- for its review already: such changes were committed to production.
alter table tasks add column open_changes jsonb default '[]';
update tasks set open_changes = null
where delivery ->> 'stage' = 'staging' and delivery -> 'artifact' is not null;
