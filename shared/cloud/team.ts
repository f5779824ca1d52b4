import { z } from 'zod';
import { id, request, time } from './request.ts';
import { workspaceRole } from './roles.ts';
import { emailAddress } from './written.ts';

/** "view" and "context-edit" are older levels: kept where a member has them, offered no more. */
const accessLevel = z.enum(['none', 'view', 'context-edit', 'operate']);
export type AccessLevel = z.infer<typeof accessLevel>;

const levels = {
  /** Granted on the thing itself. */
  direct: accessLevel,
  /** Comes with the workspace role or with the hosting. */
  inherited: accessLevel,
  /** In force. */
  effective: accessLevel,
};

const memberAccess = z.object({
  member: z.object({ email: z.string(), role: workspaceRole, all_sites: z.boolean() }),
  editable: z.boolean(),
  roleEditable: z.boolean(),
  revision: z.int32().min(1),
  hostings: z.array(z.object({ id, name: z.string(), ...levels, totalSites: z.number().int() })),
  sites: z.array(
    z.object({
      id,
      name: z.string(),
      ...levels,
      inheritedFrom: z.enum(['hosting', 'workspace']),
      hostingName: z.string(),
      connectionReady: z.boolean(),
      study_status: z.string(),
      /** Full access to this website can be granted without its hosting. */
      nativeSupported: z.boolean(),
    }),
  ),
  /** Repositories of the websites that stay open to them when they are removed. */
  reachesAnyway: z.array(z.string()),
});
export type MemberAccess = z.infer<typeof memberAccess>;

const revision = z.int32().min(1);
const grantedLevel = z.enum(['none', 'view', 'operate']);
const accessChange = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('role'),
    revision,
    role: z.enum(['admin', 'editor', 'reviewer']),
  }),
  z.strictObject({ kind: z.literal('workspace'), revision, allSites: z.literal(false) }),
  z.strictObject({ kind: z.literal('hosting'), revision, id, access: grantedLevel }),
  z.strictObject({ kind: z.literal('site'), revision, id, access: grantedLevel }),
]);
export type AccessChange = z.infer<typeof accessChange>;

/** A website with server access of its own can be shared without its hosting: by its own login, or an account of the provider's. */
export const hasOwnServerAccess = (
  login: { state: string } | undefined,
  account: { state: string; enforcement: string } | undefined,
) =>
  login?.state === 'verified' ||
  (account?.enforcement === 'provider-account' && ['active', 'rotating'].includes(account.state));

const sharingEntry = z.object({
  id,
  email: z.string(),
  access: accessLevel,
  expires_at: time.optional(),
});
const sharingList = z.object({
  grants: z.array(sharingEntry),
  invitations: z.array(sharingEntry),
});
export type SharingList = z.infer<typeof sharingList>;

const share = {
  body: z.strictObject({ email: emailAddress, includeFutureSites: z.boolean() }),
  answer: z.object({ email: z.string(), delivery: z.string() }),
};

export const teamRequests = {
  invite: request('POST', '/api/workspaces/{org}/invites', {
    body: z.strictObject({
      email: emailAddress,
      role: z.enum(['admin', 'editor', 'reviewer']),
    }),
    answer: z.object({ url: z.string(), delivery: z.string(), replaced: z.boolean() }),
  }),
  cancelInvitation: request('DELETE', '/api/workspaces/{org}/invites/{invitation}'),
  removeMember: request('DELETE', '/api/workspaces/{org}/members/{user}'),
  memberAccess: request('GET', '/api/workspaces/{org}/members/{user}/access', {
    answer: memberAccess,
  }),
  changeAccess: request('PATCH', '/api/workspaces/{org}/members/{user}/access', {
    body: accessChange,
    answer: memberAccess,
  }),
  siteSharing: request('GET', '/api/workspaces/{org}/sites/{site}/sharing', {
    answer: sharingList,
  }),
  shareSite: request('POST', '/api/workspaces/{org}/sites/{site}/sharing', share),
  removeSiteGrant: request('DELETE', '/api/workspaces/{org}/sites/{site}/sharing/grants/{grant}'),
  cancelSiteInvitation: request(
    'DELETE',
    '/api/workspaces/{org}/sites/{site}/sharing/invitations/{invitation}',
  ),
  hostingSharing: request('GET', '/api/workspaces/{org}/hosting/{hosting}/sharing', {
    answer: sharingList,
  }),
  shareHosting: request('POST', '/api/workspaces/{org}/hosting/{hosting}/sharing', share),
  removeHostingGrant: request(
    'DELETE',
    '/api/workspaces/{org}/hosting/{hosting}/sharing/grants/{grant}',
  ),
  cancelHostingInvitation: request(
    'DELETE',
    '/api/workspaces/{org}/hosting/{hosting}/sharing/invitations/{invitation}',
  ),
};
