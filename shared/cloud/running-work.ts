import { z } from 'zod';
import { id, request, time } from './request.ts';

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

/** What a reply of a conversation has begun on a website’s server, and what runs there still. */
export const chatCommand = z.object({
  id,
  /** Whose website it is. From General an agent also works in others than that of its conversation. */
  workspaceId: id,
  /** Its address; nothing where it runs by the login of a hosting. */
  website: z.string().nullable(),
  begunAt: time,
  /** Its reply is over, or its computer away. */
  isLeft: z.boolean(),
  /** Brings the website back from its backup. */
  restores: z.boolean(),
  /** How it begins. Only its own person reads that. */
  command: z.string().optional(),
  mayStop: z.boolean(),
});
export type ChatCommand = z.infer<typeof chatCommand>;

export const runningWorkRequests = {
  /** What whoever ends an access has to know of. */
  list: request('GET', '/api/workspaces/{org}/running-work', {
    answer: z.object({ work: z.array(runningWork) }),
  }),
  ofChat: request('GET', '/api/workspaces/{org}/chats/{chat}/running-commands', {
    answer: z.object({ commands: z.array(chatCommand) }),
  }),
  /** Ends commands that would otherwise come to their end: one’s own, and for owners and admins all. */
  stop: request('POST', '/api/workspaces/{org}/running-work/stop', {
    body: z.strictObject({ commands: z.array(id).max(1000) }),
  }),
};
