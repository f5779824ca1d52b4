import { z } from 'zod';
import { id, request } from './request.ts';
import { chatCommand } from './running-work.ts';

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
  /** What other replies here have begun on websites’ servers, and what runs there still. */
  runningCommands: z.array(chatCommand).default([]),
});
export type Admission = z.infer<typeof admission>;

/** Of a reply under way its last words and steps are told. */
export const LONGEST_REPORT = 2000;
export const MOST_REPORTED_STEPS = 20;

const howEnded = z.strictObject({ canceled: z.boolean() });

export const replyRequests = {
  /** Asked before every reply. */
  admit: request('POST', '/api/workspaces/{org}/chats/{chat}/run-admission', { answer: admission }),
  /** What has become of a reply that isn't saved: the AI on another computer then knows that somebody sees to it. */
  report: request('POST', '/api/workspaces/{org}/chats/{chat}/messages/{message}/reply', {
    body: z.strictObject({
      /** The id under which the reply will be saved. */
      replyId: id,
      state: z.enum(['running', 'canceled', 'failed']),
      text: z.string().max(LONGEST_REPORT).default(''),
      steps: z
        .array(
          z.strictObject({
            name: z.string().max(200),
            state: z.enum(['running', 'complete', 'failed']),
          }),
        )
        .max(MOST_REPORTED_STEPS)
        .default([]),
    }),
  }),
  /** A stopped or failed reply tells how it ended, so that its Actions do not stay in progress. */
  settleReply: request(
    'POST',
    '/api/workspaces/{org}/workflow/chats/{chat}/messages/{message}/settle',
    { body: howEnded },
  ),
};
