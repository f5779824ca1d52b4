import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { AnswerOf, hostingToolRequests } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import { faultOf } from '../../shared/parsed.ts';
import { alone, isUnderWay } from '../base/one-at-a-time.ts';
import type { Database, Row } from '../database/index.ts';
import { Refusal, requestReused } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import {
  AdmToolsProblem,
  admTool,
  admTools,
  runAdmTool,
  UnclearChange,
} from './adm-tools/index.ts';

/** So long a change waits for a person. */
const WAITS = 24 * 60 * 60_000;
/** Callers give up on an answer after 20 seconds; the end of a longer run is read later. */
const PATIENCE = 12_000;
/** Of those that are decided. */
const MOST_SHOWN = 30;

const CUT_OFF =
  'Trellane was interrupted while it made this change. Look at the provider before you repeat it.';

type HostingRequest = Row<'provider_requests'>;
type Status = AnswerOf<typeof hostingToolRequests.status>;

/** What an agent wants of a provider. */
interface Wanted {
  hostingId: string;
  userId: string;
  requestId: string;
  tool: string;
  arguments: object;
}

/** How conversations reach a hosting's provider, and what they have asked it for. */
export async function providerConnection(
  database: Database,
  hostingId: string,
): Promise<Sendable<Status>> {
  await settle(database, hostingId);
  const { hasInterface, isConnected } = await accountOf(database, hostingId);
  const ofHosting = database
    .selectFrom('provider_requests')
    .select(['id as requestId', 'tool', 'arguments', 'state', 'error', 'created_at as createdAt'])
    .where('hosting_id', '=', hostingId)
    .orderBy('created_at', 'desc');
  const [waiting, decided] = await Promise.all([
    ofHosting.where('state', '=', 'pending').execute(),
    ofHosting.where('state', '!=', 'pending').limit(MOST_SHOWN).execute(),
  ]);
  return {
    offered: hasInterface,
    kind: 'api',
    connected: isConnected,
    requests: [...waiting.reverse(), ...decided].map(({ error, ...request }) => ({
      ...request,
      ...(error && { error }),
    })),
  };
}

/** What the provider can be asked for with the access that is saved. */
export const hostingTools = async (database: Database, hostingId: string) =>
  (await accountOf(database, hostingId)).isConnected ? admTools() : [];

/** Asks for something that changes nothing there. The person sees later that it was read. */
export async function readFromProvider(services: Services, wanted: Wanted): Promise<object> {
  const { database } = services;
  const checked = checkedRequest(wanted, { changes: false });
  await demandConnection(database, wanted.hostingId);
  const record = (outcome: { state: 'done' | 'failed'; error?: string }) =>
    database
      .insertInto('provider_requests')
      .values({ ...checked, ...outcome })
      .onConflict((conflict) => conflict.doNothing())
      .execute();
  try {
    const result = await runAdmTool(services, wanted);
    await record({ state: 'done' });
    return result;
  } catch (error) {
    if (!(error instanceof AdmToolsProblem)) throw error;
    await record({ state: 'failed', error: error.message });
    throw new Refusal(409, error.message);
  }
}

/** Has a change wait for a person. Asked again, it answers what has become of it. */
export async function askForChange(database: Database, wanted: Wanted): Promise<HostingRequest> {
  const { hostingId, userId, requestId } = wanted;
  const checked = checkedRequest(wanted, { changes: true });
  await settle(database, hostingId);
  const find = () =>
    database
      .selectFrom('provider_requests')
      .selectAll()
      .where('user_id', '=', userId)
      .where('request_id', '=', requestId)
      .executeTakeFirst();
  let request = await find();
  if (!request) {
    await demandConnection(database, hostingId);
    await database
      .insertInto('provider_requests')
      .values({ ...checked, state: 'pending' })
      .onConflict((conflict) => conflict.doNothing())
      .execute();
    request = await find();
  }
  const { hosting_id, tool, arguments: known } = request ?? {};
  const isSame = isDeepStrictEqual(
    [hosting_id, tool, known],
    [hostingId, checked.tool, JSON.parse(checked.arguments)],
  );
  if (!request || !isSame) throw requestReused();
  return request;
}

/** Has a waiting change made, once, whoever else confirms it at the same time. */
export async function confirmRequest(services: Services, hostingId: string, id: string) {
  const { database } = services;
  await settle(database, hostingId);
  const run = alone(database, workOf(id), async () => {
    const request = await decide(database, { hostingId, id }, 'running');
    await database
      .updateTable('provider_requests')
      .set(await outcomeOf(services, request))
      .where('id', '=', id)
      .execute();
  });
  // A longer one goes on, and its end is read later.
  run.catch(() => {});
  await Promise.race([run, pause(PATIENCE, undefined, { ref: false })]);
}

export async function declineRequest(database: Database, hostingId: string, id: string) {
  await settle(database, hostingId);
  await decide(database, { hostingId, id }, 'declined');
}

const workOf = (id: string) => `provider request ${id}`;

async function decide(
  database: Database,
  { hostingId, id }: { hostingId: string; id: string },
  state: 'running' | 'declined',
): Promise<HostingRequest> {
  const decided = await database
    .updateTable('provider_requests')
    .set({ state })
    .where('id', '=', id)
    .where('hosting_id', '=', hostingId)
    .where('state', '=', 'pending')
    .returningAll()
    .executeTakeFirst();
  if (!decided) throw new Refusal(409, 'This request does not wait any more.');
  return decided;
}

async function outcomeOf(
  services: Services,
  { hosting_id: hostingId, ...request }: HostingRequest,
) {
  try {
    const result = await runAdmTool(services, { ...request, hostingId });
    return { state: 'done' as const, result: JSON.stringify(result) };
  } catch (error) {
    if (error instanceof AdmToolsProblem) return { state: 'failed' as const, error: error.message };
    if (error instanceof UnclearChange) return { state: 'unknown' as const, error: error.message };
    console.error(
      `The request ${request.tool} to hosting ${hostingId} did not end as it should.`,
      error,
    );
    return { state: 'unknown' as const, error: CUT_OFF };
  }
}

/** Ends what nobody has confirmed in time, and what the service did not come to the end of. */
async function settle(database: Database, hostingId: string) {
  await database
    .updateTable('provider_requests')
    .set({ state: 'expired' })
    .where('hosting_id', '=', hostingId)
    .where('state', '=', 'pending')
    .where('created_at', '<', new Date(Date.now() - WAITS))
    .execute();
  const running = await database
    .selectFrom('provider_requests')
    .select('id')
    .where('hosting_id', '=', hostingId)
    .where('state', '=', 'running')
    .execute();
  for (const { id } of running)
    if (!(await isUnderWay(database, workOf(id))))
      await database
        .updateTable('provider_requests')
        .set({ state: 'unknown', error: CUT_OFF })
        .where('id', '=', id)
        .where('state', '=', 'running')
        .execute();
}

function checkedRequest(
  { hostingId, userId, requestId, ...wanted }: Wanted,
  { changes }: { changes: boolean },
) {
  const tool = admTool(wanted.tool);
  if (tool?.changes !== changes)
    throw new Refusal(400, 'Use a tool and its operation as hosting.provider.tools lists them.');
  const input = tool.input.safeParse(wanted.arguments);
  if (!input.success)
    throw new Refusal(400, `Correct the tool’s arguments. ${faultOf(input.error)}`);
  return {
    hosting_id: hostingId,
    user_id: userId,
    request_id: requestId,
    tool: wanted.tool,
    arguments: JSON.stringify(input.data),
  };
}

async function demandConnection(database: Database, hostingId: string) {
  if (!(await accountOf(database, hostingId)).isConnected)
    throw new Refusal(409, 'This hosting has no connected ADM Tools account.');
}

async function accountOf(database: Database, hostingId: string) {
  const { provider, connection } = await database
    .selectFrom('hostings')
    .select(['provider', 'connection'])
    .where('id', '=', hostingId)
    .executeTakeFirstOrThrow();
  const hasInterface = providerOf(provider).listsWebsites === 'account';
  return { hasInterface, isConnected: hasInterface && connection.api?.connectedAt !== undefined };
}
