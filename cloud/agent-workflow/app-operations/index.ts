import { z } from 'zod';
import type { AnswerOf, appOperationRequests } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { faultOf } from '../../../shared/parsed.ts';
import type { Database } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import { NothingStarted } from '../../website-server/index.ts';
import { DISCOVERY_OPERATIONS } from './discoveries.ts';
import { hostingCommand } from './hosting-command.ts';
import type { AppOperation, Asked } from './operation.ts';

export { type AppOperation, type Asked, appOperation } from './operation.ts';

export const SERVICE_OPERATIONS: Readonly<Record<string, AppOperation>> = {
  'hosting.server.execute': hostingCommand,
  ...DISCOVERY_OPERATIONS,
};

export const operationCatalog = (operations: Readonly<Record<string, AppOperation>>) =>
  Object.entries(operations).map(([name, { description, input }]) => ({
    name,
    description,
    input: z.toJSONSchema(input, { io: 'input' }) as Record<string, z.core.util.JSONType>,
  }));

type Outcome = AnswerOf<typeof appOperationRequests.run>;

/** The longest command, with time for its answer. What has said nothing since then never will. */
const LONGEST = 16 * 60_000;

/** Does what is asked for, once for each request id. The right to it is checked every time. */
export async function runAppOperation(
  operation: AppOperation | undefined,
  asked: Asked,
  sent: object,
): Promise<Outcome> {
  if (!operation)
    throw new Refusal(
      404,
      'Trellane has no such operation. Read the catalogue with trellane_app_capabilities.',
    );
  const input = operation.input.safeParse(sent);
  if (!input.success)
    throw new Refusal(400, `Correct the operation’s arguments. ${faultOf(input.error)}`);
  const work = await operation.prepare(asked, input.data);
  if (operation.reads) return { state: 'succeeded', result: await work() };

  const { database } = asked.services;
  const request = { user_id: asked.user.id, request_id: asked.requestId };
  const earlier = await begin(database, request, hashOf(JSON.stringify(sent)));
  if (earlier) return earlier;
  const outcome = await outcomeOf(work).catch(async (error) => {
    // Nothing was done, so the same request may be tried again.
    await rows(database, request).execute();
    throw error;
  });
  await database
    .updateTable('app_operations')
    .set({ outcome: JSON.stringify(outcome) })
    .where('user_id', '=', request.user_id)
    .where('request_id', '=', request.request_id)
    .execute();
  return outcome;
}

type Request = { user_id: string; request_id: string };

const rows = (database: Database, { user_id, request_id }: Request) =>
  database
    .deleteFrom('app_operations')
    .where('user_id', '=', user_id)
    .where('request_id', '=', request_id);

/** Notes that the work begins, or answers what is known of it when the request was sent before. */
async function begin(
  database: Database,
  request: Request,
  hash: string,
): Promise<Outcome | undefined> {
  const first = await database
    .insertInto('app_operations')
    .values({ ...request, body_hash: hash })
    .onConflict((conflict) => conflict.doNothing())
    .returning('request_id')
    .executeTakeFirst();
  if (first) return;
  const { body_hash, outcome, created_at } = await database
    .selectFrom('app_operations')
    .selectAll()
    .where('user_id', '=', request.user_id)
    .where('request_id', '=', request.request_id)
    .executeTakeFirstOrThrow();
  if (body_hash !== hash)
    throw new Refusal(
      409,
      'This requestId was used for something else. Make a new one for another operation.',
      'request_reused',
    );
  if (outcome) return outcome;
  const isLost = created_at.getTime() < Date.now() - LONGEST;
  return isLost ? UNKNOWN : { state: 'running', result: null };
}

const UNKNOWN: Outcome = {
  state: 'unknown',
  result: null,
  error: 'What came of this is not known. Read the current state before you try it again.',
};

async function outcomeOf(work: () => Promise<unknown>): Promise<Outcome> {
  try {
    return { state: 'succeeded', result: await work() };
  } catch (error) {
    if (error instanceof NothingStarted) throw new Refusal(409, error.message);
    if (error instanceof Refusal) throw error;
    console.error('An app operation did not end as it should.', error);
    return UNKNOWN;
  }
}
