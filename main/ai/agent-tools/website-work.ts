import { z } from 'zod';
import { delivery } from '../../../shared/cloud/index.ts';

const operationId = z.uuid();

/** AI work that needs its website to itself, and so begins only after the reply whose agent asks for it. */
export const websiteWork = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('workflow-start'),
    operationId,
    /** Of the website's workflow setting, 0 without one. */
    revision: z.int().min(0),
    target: delivery,
  }),
  z.strictObject({ kind: z.literal('workflow-resume'), operationId }),
  z.strictObject({ kind: z.literal('clone'), resume: z.boolean() }),
  z.strictObject({ kind: z.literal('study'), resume: z.boolean() }),
]);
export type WebsiteWork = z.infer<typeof websiteWork>;

/**
 * How it stands. "open" has ended without a result and may still be gone on with, for example because it waits for its
 * person; of what is "over" nothing more will come.
 */
export type WorkStanding = 'not begun' | 'at work' | 'done' | 'open' | 'over';

/** What the agent reads of work that it has asked for. */
export function answerFor(standing: WorkStanding) {
  if (standing === 'done') return { requested: false, standing, next: DONE };
  if (standing === 'over') return { requested: false, standing, next: OVER };
  return { requested: true, started: false, after: 'this response', standing, next: LATER };
}

const DONE = 'It is done already. Go on with the next step.';
const OVER = 'It was canceled. Read how things stand, and begin anew with a new operationId.';
const LATER =
  'It begins by itself after this response, once the website is free, and goes on without it; “Stop” and signing out withdraw what has not begun. End your response now. Once it is done, this conversation is told and goes on with the next step.';
