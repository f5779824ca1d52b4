-- Nobody has stopped the attempt: its computer went away. A look at a website begins anew once after that.
alter table task_attempts add column was_cut_off boolean not null default false;
