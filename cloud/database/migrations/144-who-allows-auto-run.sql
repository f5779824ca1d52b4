-- Who has last said whether what agents find runs by itself. Older settings name nobody. The id outlasts the account.
alter table workflow_settings add column execute_by uuid;
