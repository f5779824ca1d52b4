-- How far somebody has read it whom all colleagues' computers followed then, also once they have left.
alter table repositories add column read_position bigint;
update repositories set read_position = (
  select max(position)
  from read_repositories
  join members on members.user_id = read_repositories.user_id
    and members.workspace_id = repositories.workspace_id
  where repository_id = repositories.id and role in ('owner', 'admin')
);
