import { z } from 'zod';
import { id, request } from './request.ts';
import { workspaceRole } from './roles.ts';

export const invitationToken = z.string().regex(/^[0-9a-f]{64}$/);

const invitationPreview = z.object({
  /** In lower case. */
  email: z.string(),
  workspace: z.string(),
  role: workspaceRole,
  /** Accepting makes the person the owner of the workspace. */
  ownerClaim: z.boolean(),
  /** Only for an invitation to one shared website or hosting. */
  resourceKind: z.enum(['site', 'hosting']).optional(),
  resourceName: z.string().optional(),
});
export type InvitationPreview = z.infer<typeof invitationPreview>;

const body = z.strictObject({ token: z.string().max(200) });

export const invitationRequests = {
  preview: request('POST', '/api/invites/preview', { body, answer: invitationPreview }),
  accept: request('POST', '/api/invites/accept', {
    body,
    answer: z.object({ orgId: id, siteId: id.optional() }),
  }),
  claim: request('POST', '/api/invites/claim', { body, answer: z.object({ workspaceId: id }) }),
};
