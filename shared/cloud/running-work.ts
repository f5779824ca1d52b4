import { z } from 'zod';
import { id, request } from './request.ts';

const runningWork = z.object({
  kind: z.enum(['action', 'conversation', 'terminal']),
  /** Of the Action or the conversation. */
  title: z.string(),
  person: z.object({ id: z.string(), name: z.string(), email: z.string() }),
  /** Nothing where it works by the login of a hosting. */
  siteId: id.nullable(),
  hostingId: id,
  place: z.string(),
  /** An Action that ends with the access, wherever it stands. */
  stops: z.boolean(),
  /** The computer on which the backup lies that it has made, if any. */
  backupOn: z.string().nullable(),
  /** What runs for it on the server at this moment. */
  commands: z.array(id),
});
export type RunningWork = z.infer<typeof runningWork>;

/** What whoever ends an access has to know of. */
export const runningWorkRequests = {
  list: request('GET', '/api/workspaces/{org}/running-work', {
    answer: z.object({ work: z.array(runningWork) }),
  }),
  /** Ends commands that would otherwise come to their end. */
  stop: request('POST', '/api/workspaces/{org}/running-work/stop', {
    body: z.strictObject({ commands: z.array(id).max(1000) }),
  }),
};
