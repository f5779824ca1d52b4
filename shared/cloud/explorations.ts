import { z } from 'zod';
import {
  begunExploration,
  exploration,
  foundWebsites,
  stepOutcome,
  type WebsiteCandidate,
} from './hostings.ts';
import { id, request } from './request.ts';

/** What an agent does next to find the websites of a server. It names no command and no credentials. */
export const explorationStep = z.strictObject({
  operation: z.enum([
    'status',
    'observe',
    'capabilities',
    'prepare-wordpress',
    'verify-wordpress',
    'finish',
  ]),
  /** Of an observation: the same one gets the same answer. */
  requestId: id.optional(),
  observation: z
    .discriminatedUnion('kind', [
      z.strictObject({ kind: z.literal('configuration') }),
      z.strictObject({ kind: z.literal('directory'), path: z.string().min(1).max(1024) }),
    ])
    .optional(),
  candidateId: z
    .string()
    .regex(/^[0-9a-f]{32}$/)
    .optional(),
  candidateIds: z
    .array(z.string().regex(/^[0-9a-f]{32}$/))
    .max(80)
    .optional(),
  partial: z.boolean().optional(),
});
export type ExplorationStep = z.infer<typeof explorationStep>;

/** What one observation has shown, or all of an exploration. */
export interface Observed {
  candidates: WebsiteCandidate[];
  /** Where to look next. */
  folders: string[];
  /** What could not be read or told; each makes the result incomplete. */
  notices: string[];
}

/** How a person's AI finds the websites of a hosting's server, in a conversation of its own. */
export const explorationRequests = {
  /** Begins one, or names the one that is still open. */
  begin: request('POST', '/api/workspaces/{org}/hosting/{hosting}/inventory/refresh', {
    body: z
      .strictObject({
        requestId: id.optional(),
        /** Otherwise the person has begun it from the hosting's page, and lets its agent work there. */
        byAgent: z.boolean().default(true),
      })
      .prefault({}),
    answer: stepOutcome.extend({
      ...begunExploration,
      status: exploration.shape.status.optional(),
    }),
  }),
  read: request('GET', '/api/workspaces/{org}/hosting/{hosting}/discovery', {
    answer: z.object({
      current: exploration.nullable(),
      lastSuccess: foundWebsites.nullable(),
      stale: z.boolean(),
    }),
  }),
  /** The agent reads the answer. */
  explore: request('POST', '/api/workspaces/{org}/hosting/{hosting}/discovery/chat', {
    body: explorationStep.extend({ runId: id, sourceChatId: id, incidentId: id }),
    answer: z.record(z.string(), z.unknown()),
  }),
  cancel: request('POST', '/api/workspaces/{org}/hosting/{hosting}/discovery/{discovery}/cancel'),
};
