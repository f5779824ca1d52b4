-- What a website's branches are called, where somebody has named them. Both are in its one repository.
create table workflow_branches (
  site_id uuid primary key references websites on delete cascade,
  staging text not null,
  production text not null,
  revision integer not null default 1
);
