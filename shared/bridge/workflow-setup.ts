import { z } from 'zod';
import { type DeliverySetup, delivery } from '../cloud/index.ts';
import { selection } from '../runs/index.ts';

const website = { orgId: z.uuid(), siteId: z.uuid() };
const operationId = z.uuid();

/** What the window asks of the setup of a website's route. Each request answers how things stand after it. */
export const workflowSetupRequest = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('status'), ...website }),
  z.strictObject({ action: z.literal('recommend'), ...website, selection }),
  z.strictObject({
    action: z.literal('start'),
    ...website,
    /** Made once for each change that the person confirms, and sent again when a start is retried. */
    operationId,
    /** The conversation that recommended a route, to go on in it. */
    chatId: z.uuid().optional(),
    /** Of the website's workflow setting, 0 without one. */
    revision: z.int32().min(0),
    target: delivery,
    selection,
  }),
  z.strictObject({ action: z.literal('resume'), ...website, operationId, selection }),
  z.strictObject({
    action: z.literal('cancel'),
    ...website,
    operationId,
    /** The setup's. */
    revision: z.int32().min(1),
  }),
]);
export type WorkflowSetupRequest = z.infer<typeof workflowSetupRequest>;

export interface WorkflowSetupView {
  setup: DeliverySetup | null;
  /** The setup's conversation is being answered. */
  running: boolean;
  /** Where this person's AI recommends a route, on this computer. */
  recommendation: { chatId: string; running: boolean } | null;
}
