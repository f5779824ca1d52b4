import type { Admission } from '../../shared/cloud/index.ts';

/** Chooses the standing instructions of the AI tool. */
export function runtimeMode({ task, skillDraft }: Admission, hasWebsiteAccess: boolean): string {
  if (task) return 'task-discussion';
  if (skillDraft) return 'skill-authoring';
  return hasWebsiteAccess ? 'project' : 'conversation';
}
