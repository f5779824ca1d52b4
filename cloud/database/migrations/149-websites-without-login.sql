-- Websites on a server where no login opens them alone: agents work there by one that opens others, too.
create view websites_without_login as
select id
from websites
where verification ->> 'sitePath' is not null
  and exists (
    select from hosting_secrets
    left join site_environments on site_id = websites.id
    where hosting_secrets.hosting_id = websites.hosting_id
      and (hosting_secrets.server_id is null or hosting_secrets.server_id = site_environments.server_id)
  )
  and not exists (select from website_keys where site_id = websites.id and state = 'verified')
  and not exists (
    select from website_grants
    where site_id = websites.id
      and enforcement = 'provider-account'
      and state in ('active', 'rotating')
  );
