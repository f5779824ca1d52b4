import { t } from './store.ts';

// biome-ignore format: one word a line would hide the rest of the file
const words = [
  'owner', 'admin', 'editor', 'reviewer', 'viewer', 'low', 'normal', 'high', 'urgent', 'backlog',
  'needs_approval', 'queued', 'in_progress', 'review_staging', 'ready_for_review', 'declined', 'complete',
  'waiting_for_user', 'impossible', 'pending', 'active', 'paused', 'running', 'failed', 'stopped',
  'disabled', 'draft', 'enabled', 'production', 'staging', 'local', 'daily', 'weekly', 'monthly', 'off',
  'none', 'interrupted', 'done', 'checking', 'connecting', 'connected', 'error',
] as const;

/** The label of a role, status, priority, cadence or connection word that a record carries. */
export function uiLabel(word: string) {
  const known = words.find((known) => known === word);
  return known ? t(`common.label_${known}`) : word.replaceAll('_', ' ');
}
