import { z } from 'zod';
import { id, request } from './request.ts';

const handoff = '/api/workspaces/{org}/hosting/{hosting}/cloudways-handoff';

const base64 = (least: number, most = least) =>
  z
    .string()
    .min(least)
    .max(most)
    .regex(/^[A-Za-z0-9+/]+={0,2}$/);
const expiresAt = z.int();
const ofRun = z.strictObject({ runId: id });

/** With it the browser seals the token of an account for the service, once. */
export const cloudwaysGrant = z.strictObject({ id, expiresAt, publicKey: base64(350, 1202) });
export type CloudwaysGrant = z.infer<typeof cloudwaysGrant>;

/** A token that only the service can open: a key wrapped with RSA-OAEP, and what it has encrypted with AES-GCM. */
export const sealedToken = z.strictObject({
  version: z.literal(1),
  grantId: id,
  wrappedKey: base64(344),
  nonce: base64(16),
  ciphertext: base64(56, 5484),
});
export type SealedToken = z.infer<typeof sealedToken>;

const number = z.string().regex(/^[1-9][0-9]{0,17}$/);
const application = z.strictObject({
  id: number,
  serverId: number,
  label: z.string().max(200),
  serverLabel: z.string().max(200),
  hostname: z.string().max(253).optional(),
});
export type CloudwaysApplication = z.infer<typeof application>;
export const MOST_APPLICATIONS = 1000;

/** How a Cloudways account is authorized for one run, and one of its applications proved. */
export const cloudwaysRequests = {
  status: request('GET', `${handoff}/status`, {
    answer: z.strictObject({ setupAvailable: z.boolean(), accountAuthorized: z.boolean() }),
  }),
  /** Forgets the authorization here. At Cloudways it ends by itself. */
  disconnect: request('DELETE', `${handoff}/status`, {
    answer: z.strictObject({ disconnected: z.literal(true) }),
  }),
  open: request('POST', handoff, {
    body: ofRun,
    answer: z.union([cloudwaysGrant, z.strictObject({ reuse: z.literal(true), expiresAt })]),
  }),
  saveToken: request('POST', `${handoff}/token`, {
    body: ofRun.extend({ envelope: sealedToken }),
    answer: z.strictObject({ received: z.literal(true) }),
  }),
  applications: request('POST', `${handoff}/applications`, {
    body: ofRun.extend({
      /** The person means this account, though it is another one than before or another hosting has it. */
      isMeant: z.boolean().optional(),
    }),
    answer: z.union([
      z.strictObject({ applications: z.array(application).max(MOST_APPLICATIONS) }),
      /** A person has to say first whether they mean this account. */
      z.strictObject({ question: z.string() }),
    ]),
  }),
  select: request('POST', `${handoff}/select`, {
    body: ofRun.extend({ applicationId: number }),
    answer: z.strictObject({ selected: z.literal(true) }),
  }),
  sshReadiness: request('POST', `${handoff}/ssh-readiness`, {
    body: ofRun,
    answer: z.strictObject({
      result: z.enum([
        'ready',
        'tool-unavailable',
        'ssh-disabled',
        'credential-unavailable',
        'application-changed',
      ]),
    }),
  }),
  verifyWebsite: request('POST', `${handoff}/verify-website`, {
    body: ofRun,
    answer: z.union([
      z.strictObject({ verified: z.literal(true) }),
      z.strictObject({ verified: z.literal(false), reason: z.literal('website-key-required') }),
    ]),
  }),
  cancel: request('POST', `${handoff}/cancel`, { body: ofRun }),
};
