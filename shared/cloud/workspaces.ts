import { z } from 'zod';
import { releaseRing } from './account.ts';
import { id, request, separate } from './request.ts';
import { workspaceRole } from './roles.ts';
import { workspaceSnapshot } from './snapshot.ts';
import { writtenName } from './written.ts';

const workspaceRow = z.object({
  id,
  name: z.string(),
  /** Seen only through websites or hostings that are shared with the person. */
  shared: z.boolean(),
  role: workspaceRole,
  release_ring: releaseRing,
});
export type WorkspaceRow = z.infer<typeof workspaceRow>;

export const workspaceRequests = {
  list: request('GET', '/api/workspaces', {
    answer: z.object({ workspaces: separate(z.array(workspaceRow)) }),
  }),
  create: request('POST', '/api/workspaces', {
    /** The same request id makes no other; the name is that of the last one. */
    body: z.strictObject({ name: writtenName(100), requestId: id.optional() }),
    answer: z.object({ id }),
  }),
  snapshot: request('GET', '/api/workspaces/{org}/snapshot', { answer: workspaceSnapshot }),
  chooseReleaseChannel: request('PUT', '/api/workspaces/{org}/release-channel', {
    body: z.strictObject({ channel: z.enum(['beta', 'stable']) }),
  }),
};
