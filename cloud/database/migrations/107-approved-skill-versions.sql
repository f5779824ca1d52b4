-- Of a skill also the version, so that nobody else gives the schedule another text.
update schedules set approved = approved || jsonb_build_object('version', (
  select coalesce(synced_version, site_skills.skill_version, skills.version)::text
  from skills
  left join site_skills on site_skills.skill_id = skills.id and site_skills.site_id = schedules.site_id
  left join skill_sources on skill_sources.skill_id = skills.id
  where skills.id = schedules.skill_id
))
where kind = 'saved' and skill_id is not null and jsonb_typeof(approved) = 'object';
