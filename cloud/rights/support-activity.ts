import type { Database } from '../database/index.ts';
import type { Access } from './access.ts';

const TARGETS = ['site', 'hosting', 'task', 'skill', 'schedule', 'chat'] as const;
const WORDS: Partial<Record<string, string>> = { site: 'website', task: 'Action' };

/** Notes what the support account has changed, for the workspace's owner to read. */
export async function noteSupportActivity(
  database: Database,
  access: Access,
  parts: Partial<Record<string, string>>,
) {
  const target = TARGETS.find((name) => parts[name]);
  await database
    .insertInto('support_activity')
    .values({
      workspace_id: access.workspaceId,
      action: `support.changed ${target ? (WORDS[target] ?? target) : 'the workspace'}`,
      target_id: target ? parts[target] : null,
    })
    .execute();
}
