import { z } from 'zod';

const admission = z.object({
  userId: z.string().optional(),
  task: z.looseObject({ id: z.string() }).nullish(),
  skillDraft: z.unknown().optional(),
  studyWarning: z.unknown().optional(),
  workflowSetup: z
    .object({ id: z.uuid(), state: z.enum(['preparing', 'attention', 'active']) })
    .nullish()
    .catch(null),
});

/** Whom a reply is for, and what its conversation belongs to besides its website. */
export interface Admission {
  /** Without it the AI tool keeps no memory between replies. */
  userId: string | undefined;
  /** The Action that the conversation discusses. */
  task: { id: string } | null;
  /** The skill that the conversation drafts. */
  skillDraft: unknown;
  /** Copied into the prompt as the cloud says it. */
  studyWarning: unknown;
  workflowSetup: { id: string; state: 'preparing' | 'attention' | 'active' } | null;
}

export function readAdmission(answer: unknown): Admission {
  const { userId, task, skillDraft, studyWarning, workflowSetup } = admission.parse(answer);
  return {
    userId,
    task: task ?? null,
    skillDraft: skillDraft || false,
    studyWarning: studyWarning ?? null,
    workflowSetup: workflowSetup ?? null,
  };
}

/** Chooses the standing instructions of the AI tool. */
export function runtimeMode({ task, skillDraft }: Admission, hasWebsiteAccess: boolean): string {
  if (task) return 'task-discussion';
  if (skillDraft) return 'skill-authoring';
  return hasWebsiteAccess ? 'project' : 'conversation';
}
