-- And what the website tells the skill, also where the schedule belongs to its settings.
update schedules set approved = case when kind = 'saved' then approved else '{}' end || (
  select jsonb_build_object(
    'id', skills.id,
    'version', coalesce(synced_version, site_skills.skill_version, skills.version)::text,
    'parameters', coalesce(parameters, '{}'),
    'extra_context', coalesce(extra_context, '')
  )
  from skills
  left join site_skills on site_skills.skill_id = skills.id and site_skills.site_id = schedules.site_id
  left join skill_sources on skill_sources.skill_id = skills.id
  where skills.id = schedules.skill_id
)
where skill_id is not null and (kind = 'skill' or jsonb_typeof(approved) = 'object');
