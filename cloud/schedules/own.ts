import type { OwnSchedule } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import type { Sendable } from '../http/route.ts';
import { agentById } from '../website-agents/index.ts';

/** What skills and agents do by their own settings for those websites, the next run first. */
export async function ownSchedules(
  database: Database,
  siteIds: readonly string[],
): Promise<Sendable<OwnSchedule>[]> {
  if (!siteIds.length) return [];
  const rows = await database
    .selectFrom('schedules')
    .innerJoin('websites', 'websites.id', 'schedules.site_id')
    .leftJoin('site_agents', 'site_agents.id', 'site_agent_id')
    .leftJoin('skills', 'skills.id', 'skill_id')
    .leftJoin('skill_versions', (join) =>
      join
        .onRef('skill_versions.skill_id', '=', 'skills.id')
        .onRef('skill_versions.version', '=', 'skills.version'),
    )
    .select(['schedules.id', 'schedules.site_id', 'websites.name as site_name', 'agent_id'])
    .select(['schedules.skill_id', 'skill_versions.name', 'cadence', 'interval_hours'])
    .select(['next_due', 'timezone', 'websites.status as site_status'])
    .where('schedules.site_id', 'in', siteIds)
    .where('schedules.kind', '!=', 'saved')
    .where('schedules.status', '=', 'active')
    .orderBy('next_due')
    .orderBy('schedules.created_at')
    .execute();
  return rows.map(({ agent_id, name, interval_hours, site_status, ...row }) => ({
    ...row,
    disabled: site_status === 'disabled' ? 'website' : null,
    title: agent_id ? agentById(agent_id).name : (name ?? ''),
    interval_hours: interval_hours ?? 24,
  }));
}
