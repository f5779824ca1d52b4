import type { Database } from '../database/index.ts';
import type { Access } from './access.ts';

const TARGETS = ['site', 'hosting', 'task', 'skill', 'schedule', 'chat'] as const;
const WORDS: Partial<Record<string, string>> = { site: 'website', task: 'Action' };

/** Notes what the support account does, for the workspace's owner to read. Nobody else's work is noted. */
export async function noteSupportActivity(
  database: Database,
  access: Access,
  parts: Partial<Record<string, string>>,
  deed: 'changed' | 'worked on' = 'changed',
) {
  if (access.role !== 'support') return;
  const target = TARGETS.find((name) => parts[name]);
  await database
    .insertInto('support_activity')
    .values({
      workspace_id: access.workspaceId,
      action: `support.${deed} ${target ? (WORDS[target] ?? target) : 'the workspace'}`,
      target_id: target ? parts[target] : null,
    })
    .execute();
}
