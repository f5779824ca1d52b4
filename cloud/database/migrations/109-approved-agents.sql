-- The same of a website's agents.
update schedules set approved = jsonb_build_object(
  'id', site_agents.id, 'parameters', parameters, 'additional_context', additional_context
)
from site_agents where site_agents.id = site_agent_id;
