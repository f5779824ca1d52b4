import { z } from 'zod';
import { serverAddress, stepOutcome } from './hostings.ts';
import { id, request } from './request.ts';
import { sitePath } from './websites.ts';

const hosting = '/api/workspaces/{org}/hosting/{hosting}';

/** Where a cPanel account is signed in to. */
export const cpanelServer = serverAddress.extend({ port: z.literal(22) });

/** What the app saves and has checked when a conversation's agent leads through a GoDaddy account. */
export const goDaddyRequests = {
  saveServer: request('POST', `${hosting}/godaddy-server`, {
    body: cpanelServer,
    answer: z.object({ serverId: id }),
  }),
  /** The same key each time: it may be installed already. */
  prepareAccess: request('POST', `${hosting}/godaddy-access`, {
    body: z.strictObject({ siteId: id, serverId: id, server: cpanelServer }),
    answer: z.object({ publicKey: z.string().max(8192), keyName: z.string().max(100) }),
  }),
  /** Proves the server, and the WordPress of the website in this very folder. */
  verifyWebsite: request('POST', `${hosting}/godaddy-verify`, {
    body: z.strictObject({
      siteId: id,
      serverId: id,
      sitePath,
      expectedPublicKey: z.string().max(8192),
    }),
    answer: stepOutcome,
  }),
};
