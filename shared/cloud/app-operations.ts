import { z } from 'zod';
import { id, request } from './request.ts';

/** What an agent has the app do for the person, beside the tools that have a name of their own. */
export const appOperationRequests = {
  /** Each with the schema of what the agent sends: its target and its data. */
  list: request('GET', '/api/app-operations', {
    answer: z.object({
      operations: z.array(
        z.object({
          name: z.string(),
          description: z.string(),
          input: z.record(z.string(), z.json()),
        }),
      ),
    }),
  }),
  /** The same request id with the same body answers what came of it, and does nothing twice. */
  run: request('POST', '/api/workspaces/{org}/app-operations', {
    body: z.strictObject({
      requestId: z.guid(),
      operation: z.string().max(80),
      siteId: id.optional(),
      resourceId: id.optional(),
      memberId: z.string().min(1).max(128).optional(),
      data: z.record(z.string(), z.unknown()),
      sourceChatId: id,
      /** The person's message that the agent answers. */
      incidentId: id,
    }),
    answer: z.object({
      state: z.enum(['succeeded', 'running', 'failed', 'unknown']),
      result: z.unknown(),
      error: z.string().optional(),
    }),
  }),
};
