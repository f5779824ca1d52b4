-- The documents with which websites of each version have begun, so that later templates can be compared with them.
create table website_templates (
  version text primary key,
  files jsonb not null
);
