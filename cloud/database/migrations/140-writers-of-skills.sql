-- Whose words a version is, by hand, by their agent or from their folder at GitHub. Older ones name nobody who used files.
alter table skill_versions add column saved_by uuid references users on delete set null;
