-- Whose words come from the folder. Whoever has it kept up to date since has not written them.
alter table skill_sources add column connected_by uuid references users on delete cascade;
update skill_sources set connected_by = user_id;
alter table skill_sources alter column connected_by set not null;
