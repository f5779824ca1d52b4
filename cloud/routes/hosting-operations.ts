import { z } from 'zod';
import { id, type StepOutcome, serverAddress } from '../../shared/cloud/index.ts';
import { type AgentRequest, appOperation } from '../agent-tools/index.ts';
import { Refusal } from '../http/refusal.ts';
import { touchesNothing } from '../rights/index.ts';
import { admToolsRoutes } from './adm-tools.ts';
import { asRequest } from './as-request.ts';
import { explorationRoutes } from './explorations.ts';
import { hostingRoutes } from './hostings.ts';

const hostingAlone = z.strictObject({ resourceId: id, data: z.strictObject({}).default({}) });
const withServer = z.strictObject({
  resourceId: id,
  data: z.strictObject({ server: serverAddress }),
});

const touchesHosting = (_: AgentRequest, { resourceId }: { resourceId: string }) => ({
  hostings: [resourceId],
});

/** How agents connect a hosting's server and look for its websites. People alone trust a server's identity. */
export const HOSTING_OPERATIONS = {
  'hosting.server.key': appOperation({
    description:
      'Saves where a hosting’s server answers, and makes Trellane’s own key for it. resourceId is the hosting. The result has the public line that belongs on the server. It takes no password, and nothing when server access is already saved.',
    input: withServer,
    touches: touchesHosting,
    async prepare(asked, { resourceId: hosting, data: { server } }) {
      const body = { server, method: 'trellane-key' as const };
      const save = await asRequest(hostingRoutes.saveAccess, asked, { hosting, body });
      if (await savedAccess(asked, hosting))
        throw new Refusal(409, 'This hosting has server access already. Its key stays.');
      return async () => {
        succeeded(await save());
        return { publicKey: (await savedAccess(asked, hosting))?.publicKey };
      };
    },
  }),
  'hosting.server.identity': appOperation({
    description:
      'Reads the fingerprint that a hosting’s server shows, without signing in. resourceId is the hosting. Compare it with what the host publishes; the person confirms it in the app.',
    input: hostingAlone,
    touches: touchesHosting,
    reads: true,
    async prepare(asked, { resourceId: hosting }) {
      const read = await asRequest(hostingRoutes.readIdentity, asked, { hosting });
      return async () => {
        succeeded(await read());
        return identityOf(await savedAccess(asked, hosting));
      };
    },
  }),
  'hosting.server.reverify': appOperation({
    description:
      'Signs in to a hosting’s server anew and opens an exploration of its websites. resourceId is the hosting. Only after the person has trusted the server’s identity.',
    input: hostingAlone,
    touches: touchesHosting,
    async prepare(asked, { resourceId: hosting }) {
      const { fingerprint = '' } = (await savedAccess(asked, hosting)) ?? {};
      const body = { fingerprint, trustServer: false };
      const verify = await asRequest(hostingRoutes.verifyServer, asked, { hosting, body });
      return async () => succeeded(await verify());
    },
  }),
  'hosting.server.address': appOperation({
    description:
      'Follows a server to the address, port or SSH user that its host gave it, with the same key or login. resourceId is the hosting. With identity "same" it is the server that was trusted, and everything stays connected. Otherwise the person has to confirm the returned fingerprint first.',
    input: withServer,
    async touches(asked, { resourceId, data: { server } }) {
      const { ssh } = await connectionOf(asked, resourceId);
      const isOther = ssh && ssh.username !== server.username;
      return { hostings: [resourceId], otherAccount: isOther ? resourceId : undefined };
    },
    async prepare(asked, { resourceId: hosting, data: body }) {
      const move = await asRequest(hostingRoutes.moveServer, asked, { hosting, body });
      return async () => ({
        ...succeeded(await move()),
        ...identityOf(await savedAccess(asked, hosting)),
      });
    },
  }),
  'hosting.inventory.refresh': appOperation({
    description:
      'Reads the websites of a hosting anew. resourceId is the hosting. For a server of the person’s own this opens an exploration, which the result’s runId names; it has found nothing yet.',
    input: hostingAlone,
    touches: touchesHosting,
    async prepare(asked, { resourceId: hosting }) {
      const begin = await asRequest(explorationRoutes.begin, asked, {
        hosting,
        body: { byAgent: true },
      });
      return async () => succeeded(await begin());
    },
  }),
  'site.adm.connect': appOperation({
    description:
      'Connects a website of the workspace with the ADM Tools account of its hosting. resourceId is the hosting, data.siteId the website. With serverAccess "password" ADM Tools has refused Trellane’s key. Warn the person first where the hosting account has no connected website yet: it gets a new SSH password.',
    input: z.strictObject({ resourceId: id, data: z.strictObject({ siteId: id }) }),
    touches: (_, { resourceId, data }) => ({ hostings: [resourceId], logins: [data.siteId] }),
    async prepare(asked, { resourceId: hosting, data: body }) {
      const connect = await asRequest(admToolsRoutes.connectWebsite, asked, { hosting, body });
      const read = await asRequest(hostingRoutes.connectionContext, asked, { hosting });
      return async () => {
        succeeded(await connect());
        const site = (await read()).sites.find(({ id: siteId }) => siteId === body.siteId);
        return { status: site?.status, serverAccess: site?.verification.serverAccess ?? 'key' };
      };
    },
  }),
  'hosting.discovery.status': appOperation({
    description:
      'Reads how the exploration of a hosting’s server stands, and which websites the last one that ended well has found. resourceId is the hosting.',
    input: hostingAlone,
    touches: touchesNothing,
    reads: true,
    prepare: (asked, { resourceId: hosting }) =>
      asRequest(explorationRoutes.read, asked, { hosting }),
  }),
};

async function connectionOf(asked: AgentRequest, hosting: string) {
  const read = await asRequest(hostingRoutes.connectionContext, asked, { hosting });
  return (await read()).connection;
}

async function savedAccess(asked: AgentRequest, hosting: string) {
  const { ssh, nextSsh } = await connectionOf(asked, hosting);
  return nextSsh ?? ssh;
}

const identityOf = (ssh: Awaited<ReturnType<typeof savedAccess>>) => ({
  fingerprint: ssh?.fingerprint ?? ssh?.pendingFingerprint,
  trusted: ssh?.fingerprint !== undefined,
});

/** An agent reads why a step failed as it reads any refusal. */
function succeeded<Outcome extends Partial<StepOutcome>>({ ok, error, ...outcome }: Outcome) {
  if (ok === false) throw new Refusal(409, error ?? 'This did not work. Read the hosting’s state.');
  return outcome;
}
