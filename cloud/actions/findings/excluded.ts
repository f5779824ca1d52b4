import { slugOf } from '../../../shared/action-report.ts';
import type { Database } from '../../database/index.ts';

/** The updates that people have excluded in the settings of "WordPress updates", by the names that findings give them. */
export async function excludedFromUpdates(open: Database, siteId: string): Promise<string[]> {
  const agent = await open
    .selectFrom('site_agents')
    .select('parameters')
    .where('site_id', '=', siteId)
    .where('agent_id', '=', 'agent-update-wordpress')
    .executeTakeFirst();
  const { core, plugins, themes, excludedPlugins = '' } = agent?.parameters ?? {};
  const kinds = Object.entries({ wordpress: core, plugins, themes });
  return `${excludedPlugins}`
    .split(/[,;\n]/)
    .map(slugOf)
    .concat(kinds.flatMap(([kind, isOn]) => (isOn === false ? kind : [])))
    .filter(Boolean);
}

/** Where all plugins or all themes are, whatever is neither WordPress nor PHP may be one of them. */
export const isExcluded = (excluded: readonly string[], name: string) =>
  excluded.includes(name) ||
  (!['wordpress', 'php'].includes(name) &&
    (excluded.includes('plugins') || excluded.includes('themes')));
