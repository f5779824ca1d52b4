import { z } from 'zod';
import { request } from './request.ts';

/** Whom a reply is for, and what its conversation belongs to besides its website. */
const admission = z.object({
  /** Without it the AI tool keeps no memory between replies. */
  userId: z.string().optional(),
  /** The Action that the conversation discusses. */
  task: z.looseObject({ id: z.string() }).nullable().default(null),
  /** The skill that the conversation drafts; false for none. */
  skillDraft: z
    .unknown()
    .optional()
    .transform((draft) => draft || false),
  /** Copied into the prompt as the service says it. */
  studyWarning: z
    .unknown()
    .optional()
    .transform((warning) => warning ?? null),
  workflowSetup: z
    .object({ id: z.uuid(), state: z.enum(['preparing', 'attention', 'active']) })
    .nullable()
    .catch(null),
});
export type Admission = z.infer<typeof admission>;

export const replyRequests = {
  /** Asked before every reply. */
  admit: request('POST', '/api/workspaces/{org}/chats/{chat}/run-admission', { answer: admission }),
  /** A stopped or failed reply tells how it ended, so that its Actions do not stay in progress. */
  settle: request('POST', '/api/workspaces/{org}/workflow/chats/{chat}/settle', {
    body: z.strictObject({ canceled: z.boolean() }),
  }),
};
