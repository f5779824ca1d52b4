import { z } from 'zod';
import { id, request, time } from './request.ts';
import { emailAddress, writtenName } from './written.ts';

const ownerEmail = emailAddress.transform((address) => address.toLowerCase());

/** Workspaces that our support account prepares for a client, who then claims them. */
export const preparedWorkspaceRequests = {
  prepare: request('POST', '/api/operator/prepared-workspaces', {
    body: z.strictObject({
      /** One for each workspace: sent again, it answers the one that was made. */
      operationId: z.uuid(),
      name: writtenName(100),
      ownerEmail,
    }),
    answer: z.object({ workspaceId: id }),
  }),
  /** Sent by the main process, which has proved a clone of the website on its computer. */
  verifyPreparation: request('POST', '/api/workspaces/{org}/owner-preparation', {
    body: z.strictObject({
      siteId: id,
      // The web page has no computer on which the website could have been cloned.
      jobId: z.uuid({ error: 'Verify this preparation in the desktop app.' }),
      sourceRevision: z.string().startsWith('clone:').max(1024),
      databaseSha256: z.string().regex(/^[0-9a-f]{64}$/),
      capturedAt: time,
    }),
  }),
  /** For the owner of one: the hostings whose saved access leads to the websites of others, too. */
  savedAccess: request('GET', '/api/workspaces/{org}/saved-access', {
    answer: z.object({ leadingBeyond: z.array(id) }),
  }),
  /** Until the client has claimed it. An invitation to the former address is withdrawn. */
  correctOwner: request('POST', '/api/workspaces/{org}/owner-address', {
    body: z.strictObject({ ownerEmail }),
  }),
  inviteOwner: request('POST', '/api/workspaces/{org}/owner-invitation', {
    body: z.strictObject({}),
    answer: z.object({ delivery: z.string(), url: z.string() }),
  }),
  revokeOwnerInvitation: request('DELETE', '/api/workspaces/{org}/owner-invitation'),
  /** The owner lets the support account in for an hour; nothing as the reason ends that. */
  supportCase: request('POST', '/api/workspaces/{org}/support-case', {
    body: z.strictObject({
      reason: z
        .string()
        .refine(
          (text) => text.trim().length >= 3 && text.length <= 300,
          'Give the reason in 3 to 300 characters.',
        )
        .nullable(),
    }),
  }),
};
