import { z } from 'zod';
import { id, request, time } from './request.ts';
import { accessToken } from './written.ts';

const path = '/api/workspaces/{org}/hosting/{hosting}/provider-mcp' as const;

/** What a conversation has asked a hosting's provider for. */
export const hostingRequest = z.object({
  requestId: id,
  tool: z.string(),
  arguments: z.record(z.string(), z.unknown()).optional(),
  /** "pending" until a person decides; then "running", "done", "failed", "unknown", "declined" or "expired". */
  state: z.string(),
  error: z.string().optional(),
  createdAt: time,
});
export type HostingRequest = z.infer<typeof hostingRequest>;

/** What conversations may have a hosting's provider do. Whatever changes something there waits for a person. */
export const hostingToolRequests = {
  status: request('GET', path, {
    answer: z.object({
      offered: z.boolean(),
      /** With "api" the token of the connected account serves here, too. */
      kind: z.string(),
      connected: z.boolean(),
      requests: z.array(hostingRequest),
    }),
  }),
  connect: request('POST', path, { body: z.strictObject({ token: accessToken }) }),
  disconnect: request('DELETE', path),
  /** Has it done, once, exactly as it was shown. */
  confirm: request('POST', `${path}/requests/{request}/confirm`),
  decline: request('POST', `${path}/requests/{request}/decline`),
};
