import { z } from 'zod';
import { SITEGROUND_PORT, serverAddress, stepOutcome } from './hostings.ts';
import { id, request } from './request.ts';

const hosting = '/api/workspaces/{org}/hosting/{hosting}';

/** A website's own host name, as SiteGround lists it. */
const domain = z
  .string()
  .max(253)
  .regex(/^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z]{2,63}$/);

/** Where SiteGround lets one website's account in. */
export const siteGroundServer = serverAddress.extend({ port: z.literal(SITEGROUND_PORT) });
export type SiteGroundServer = z.infer<typeof siteGroundServer>;

/** The key that belongs into a server account; its private half stays with the service. */
export const siteGroundGrant = z.object({
  keyName: z.string().regex(/^brightfen-[0-9a-f-]{36}$/),
  publicKey: z.string().max(8192),
});
export type SiteGroundGrant = z.infer<typeof siteGroundGrant>;

/** What the app's guided connection of a SiteGround account saves and has checked. */
export const siteGroundRequests = {
  /** What was seen there. It adds no website, and gives access to none. */
  saveInventory: request('POST', `${hosting}/siteground-inventory`, {
    body: z.strictObject({
      websites: z.array(domain).max(1000),
      /** The person means this account, though it is another one than before or another hosting has it. */
      isMeant: z.boolean().optional(),
    }),
    /** With a question nothing was saved: a person has to say first whether they mean this account. */
    answer: z.object({ question: z.string().optional() }),
  }),
  saveServer: request('POST', `${hosting}/siteground-browser-server`, {
    body: siteGroundServer,
    answer: z.object({ serverId: id }),
  }),
  /** The same grant each time: the key may be installed already. */
  prepareAccess: request('POST', `${hosting}/siteground-access`, {
    body: z.strictObject({ serverId: id, server: siteGroundServer }),
    answer: siteGroundGrant,
  }),
  verifyServer: request('POST', `${hosting}/siteground-server-verify`, {
    body: z.strictObject({ serverId: id, expectedPublicKey: z.string().max(8192) }),
    answer: stepOutcome,
  }),
  connectWebsite: request('POST', `${hosting}/siteground-connect-website`, {
    body: z.strictObject({ siteId: id }),
    answer: stepOutcome,
  }),
};
