-- Who has declined an Action, until what it had changed was taken off its branches.
alter table tasks add column declined_by uuid references users on delete set null;
