import { z } from 'zod';
import { type CloudRequest, type hostingToolRequests, id } from '../../shared/cloud/index.ts';
import { appOperation, type Outcome } from '../agent-tools/index.ts';
import type { Row } from '../database/index.ts';
import {
  askForChange,
  confirmRequest,
  declineRequest,
  hostingTools,
  providerConnection,
  readFromProvider,
} from '../hostings/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Route, Routes } from '../http/route.ts';
import { inWorkspace, touchesNothing } from '../rights/index.ts';
import { asRequest } from './as-request.ts';

const NO_TOKEN = 'This hosting’s provider is not connected with an access token here.';

export const hostingToolRoutes: Routes<typeof hostingToolRequests> = {
  status: inWorkspace('see', ({ database, parts }) => providerConnection(database, parts.hosting)),
  // The only provider with tools is reached by the account that is connected already.
  connect: inWorkspace('edit', async () => {
    throw new Refusal(409, NO_TOKEN);
  }),
  disconnect: inWorkspace('edit', async () => {
    throw new Refusal(409, NO_TOKEN);
  }),
  confirm: inWorkspace('edit', async (request) => {
    await confirmRequest(request, request.parts.hosting, request.parts.request);
    return {};
  }),
  decline: inWorkspace('edit', async ({ database, parts }) => {
    await declineRequest(database, parts.hosting, parts.request);
    return {};
  }),
};

const asked = z.strictObject({
  tool: z.string().max(80),
  arguments: z.record(z.string(), z.unknown()).default({}),
});
const wanted = z.strictObject({ resourceId: id, data: asked });
type AgentRoute = Route<
  CloudRequest<'/{org}/{hosting}', z.ZodType, z.ZodType<ToolRequest>, z.ZodType<object>>
>;
type ToolRequest = z.output<typeof asked> & { requestId: string };

const read: AgentRoute = inWorkspace('edit', (request) => {
  const { parts, user, body } = request;
  return readFromProvider(request, { hostingId: parts.hosting, userId: user.id, ...body });
});
const change: AgentRoute = inWorkspace('edit', async ({ database, parts, user, body }) =>
  outcomeOf(await askForChange(database, { hostingId: parts.hosting, userId: user.id, ...body })),
);

/** What agents may have a hosting's provider do, beyond its servers and websites. */
export const HOSTING_TOOL_OPERATIONS = {
  'hosting.provider.tools': appOperation({
    description:
      'Lists what the provider’s own interface can be asked for with the access that is saved, with the operation for each. resourceId is the hosting. Without a connected ADM Tools account there is nothing.',
    input: z.strictObject({ resourceId: id, data: z.strictObject({}).default({}) }),
    touches: touchesNothing,
    reads: true,
    async prepare(place, { resourceId: hosting }) {
      await asRequest(hostingToolRoutes.status, place, { hosting });
      return async () => ({ tools: await hostingTools(place.services.database, hosting) });
    },
  }),
  'hosting.provider.call': appOperation({
    description:
      'Asks the provider’s interface for something that changes nothing there. resourceId is the hosting, data.tool one of hosting.provider.tools, data.arguments what that tool takes.',
    input: wanted,
    touches: (_, { resourceId }) => ({ hostings: [resourceId] }),
    reads: true,
    prepare: (place, { resourceId: hosting, data }) =>
      asRequest(read, place, { hosting, body: { ...data, requestId: place.requestId } }),
  }),
  'hosting.provider.request': appOperation({
    description:
      'Asks for a change at the provider, which the person has asked you for. It is made only once the person confirms it on the hosting’s Connection tab: until then the result’s state is "pending". Tell them that it waits there. The same request, sent again, tells what has become of it.',
    input: wanted,
    touches: (_, { resourceId }) => ({ hostings: [resourceId] }),
    waitsForPerson: true,
    prepare: (place, { resourceId: hosting, data }) =>
      asRequest(change, place, { hosting, body: { ...data, requestId: place.requestId } }),
  }),
};

function outcomeOf({ state, error, result }: Row<'provider_requests'>): Outcome {
  switch (state) {
    case 'pending':
    case 'running':
      return { state: 'running', result: { state } };
    case 'done':
      return { state: 'succeeded', result: { state, ...result } };
    case 'failed':
    case 'unknown':
      return { state, result: { state }, ...(error && { error }) };
    case 'declined':
      return { state: 'failed', result: { state }, error: 'The person declined this change.' };
    case 'expired':
      return {
        state: 'failed',
        result: { state },
        error: 'Nobody confirmed this change in time. It was not made.',
      };
  }
}
