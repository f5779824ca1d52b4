import type { AnswerOf, appOperationRequests } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { faultOf } from '../../../shared/parsed.ts';
import { inTurn } from '../../base/one-at-a-time.ts';
import { Refusal, requestReused } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { demandPermitted, type Touched } from '../../rights/index.ts';
import { NothingStarted } from '../../website-server/index.ts';
import type { AgentRequest, AppOperation } from './operation.ts';

export type Outcome = AnswerOf<typeof appOperationRequests.run>;

/** Callers and all that stands between give up on an answer that begins after five minutes. */
const PATIENCE = 4 * 60_000;

/**
 * Does what is asked for, once for each request id; the right to it is checked every time. What takes long is
 * answered as running, and the same request, sent again, tells how it ended.
 */
export async function runAppOperation(
  operation: AppOperation | undefined,
  asked: AgentRequest,
  sent: object,
  patience = PATIENCE,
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
  const { services, access } = asked;
  const request = {
    user_id: asked.user.id,
    request_id: asked.requestId,
    body_hash: hashOf(JSON.stringify(sent)),
  };
  // The person has allowed it then, and what it has made may stand in its own way by now.
  const isKept = !operation.reads && !operation.waitsForPerson;
  const earlier = isKept && (await known(services, request));
  if (earlier) return doneBefore(earlier);
  const touched = await operation.touches(asked, input.data);
  await demandPermitted(services.database, access, asked, touched);
  if (operation.reads) return { state: 'succeeded', result: await work() };
  if (operation.waitsForPerson) return (await work()) as Outcome;

  // A repeated request waits for the same end.
  const end = inTurn(
    services.database,
    `operation ${request.request_id} of ${request.user_id}`,
    () => once(services, request, () => outcomeOf(work, touched)),
  );
  // Whoever waits is told; there may be nobody left.
  end.catch(() => {});
  return within(patience, end);
}

/** The end, or word that it has not come yet. */
async function within(patience: number, end: Promise<Outcome>): Promise<Outcome> {
  let timer: NodeJS.Timeout | undefined;
  const soon = new Promise<Outcome>((resolve) => {
    timer = setTimeout(resolve, patience, { state: 'running', result: null });
  });
  return Promise.race([end, soon]).finally(() => clearTimeout(timer));
}

type Request = { user_id: string; request_id: string; body_hash: string };
type Store = Pick<Services, 'database' | 'secrets'>;

/** Does the work, or answers what came of it when it was asked for before. */
async function once(store: Store, request: Request, work: () => Promise<Outcome>) {
  const first = await store.database
    .insertInto('app_operations')
    .values(request)
    .onConflict((conflict) => conflict.doNothing())
    .returning('request_id')
    .executeTakeFirst();
  if (first) return perform(store, request, work);
  // Without an outcome the service was ended in the middle of it.
  const earlier = await known(store, request);
  return earlier ? doneBefore(earlier) : UNKNOWN;
}

async function known({ database, secrets }: Store, request: Request): Promise<Outcome | null> {
  const earlier = await database
    .selectFrom('app_operations')
    .select(['body_hash', 'sealed_outcome'])
    .where('user_id', '=', request.user_id)
    .where('request_id', '=', request.request_id)
    .executeTakeFirst();
  if (earlier && earlier.body_hash !== request.body_hash) throw requestReused();
  const sealed = earlier?.sealed_outcome && secrets.open(earlier.sealed_outcome);
  return sealed ? JSON.parse(sealed) : null;
}

async function perform(
  { database, secrets }: Store,
  request: Request,
  work: () => Promise<Outcome>,
) {
  const outcome = await work().catch(async (error) => {
    // Nothing was done, so the same request may be tried again.
    await database
      .deleteFrom('app_operations')
      .where('user_id', '=', request.user_id)
      .where('request_id', '=', request.request_id)
      .execute();
    throw error;
  });
  await database
    .updateTable('app_operations')
    .set({ sealed_outcome: secrets.seal(JSON.stringify(outcome)) })
    .where('user_id', '=', request.user_id)
    .where('request_id', '=', request.request_id)
    .execute();
  return outcome;
}

const doneBefore = (outcome: Outcome): Outcome => ({
  ...outcome,
  note: 'This is what came of the earlier request with this requestId. Nothing was done again: that takes a new one.',
});

const UNKNOWN: Outcome = {
  state: 'unknown',
  result: null,
  error: 'What came of this is not known. Read the current state before you try it again.',
};

async function outcomeOf(work: () => Promise<unknown>, touched: Touched): Promise<Outcome> {
  try {
    return { state: 'succeeded', result: await work() };
  } catch (error) {
    if (error instanceof NothingStarted) throw new Refusal(409, error.message);
    if (error instanceof Refusal) throw error;
    console.error('An app operation did not end as it should. It touched', touched, error);
    return UNKNOWN;
  }
}
