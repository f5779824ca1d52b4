import type { SqlBool } from 'kysely';
import type { z } from 'zod';
import {
  type Delivery,
  type DeliverySetup,
  type deliverySetupRequests,
  isPending,
  localRoute,
} from '../../shared/cloud/index.ts';
import { settingOf } from '../actions/index.ts';
import { type Changes, type Database, type Row, transaction, written } from '../database/index.ts';
import { changedElsewhere, notFound, Refusal } from '../http/refusal.ts';
import type { Sendable } from '../http/route.ts';
import { plansWithoutPerson } from '../rights/index.ts';
import { presentAccesses } from '../website-server/index.ts';

export type Setup = Row<'workflow_setups'> & {
  /** Whether the app that carries it on is answering in its conversation. */
  is_answered?: SqlBool;
};

/** A person on one of their computers, and the website that they ask about. */
export interface Asking {
  siteId: string;
  userId: string;
  deviceId: string;
  /** Of the app there, and of the one before it, which has ended. What looks after local websites names none. */
  startId?: string | undefined;
  formerStartId?: string | undefined;
}

/** Only agents make up an id that was there before. */
const USED = 'This operationId was used for another setup. Make a new one.';
const ELSEWHERE = 'Continue the pending setup from the account and computer that started it.';

export function setupRecord(setup: Setup, asking: Asking): Sendable<DeliverySetup> {
  const { id, revision, state, target, assessment } = setup;
  return {
    id,
    revision,
    state,
    owned: isOwn(setup, asking),
    ...(isElsewhere(setup, asking) && { elsewhere: true }),
    chatId: setup.chat_id,
    target,
    ...(assessment && { assessment }),
  };
}

export const isOwn = (setup: Setup, asking: Asking) =>
  setup.user_id === asking.userId &&
  setup.device_id === asking.deviceId &&
  !isAnsweredByTwin(setup, asking);

/** A copied computer has the device id of the one that is at work. */
const isAnsweredByTwin = (setup: Setup, { startId, formerStartId }: Asking) =>
  isPending(setup) &&
  setup.is_answered === true &&
  startId !== undefined &&
  setup.start_id !== startId &&
  setup.start_id !== formerStartId;

const isElsewhere = (setup: Setup, asking: Asking) =>
  setup.user_id === asking.userId && !isOwn(setup, asking);

const setupsOf = (database: Database, siteId: string) =>
  database
    .selectFrom('workflow_setups')
    .selectAll()
    .select(({ exists, ref }) =>
      exists(
        presentAccesses(database)
          .where('chat_id', '=', ref('workflow_setups.chat_id'))
          .where('start_id', '=', ref('workflow_setups.start_id')),
      ).as('is_answered'),
    )
    .where('site_id', '=', siteId);

/**
 * The setup of the route in force. People who share a local route have one each, on each of their computers; whoever has
 * none reads another's.
 */
export function setupInForce(setups: readonly Setup[], asking: Asking): Setup | undefined {
  const active = setups.filter(({ state }) => state === 'active');
  return active.find((setup) => isOwn(setup, asking)) ?? active[0];
}

/** The pending setup; without one that of the route in force, and else the last that was canceled. */
export const currentSetup = async (database: Database, asking: Asking) => {
  const setups = await setupsOf(database, asking.siteId).orderBy('created_at', 'desc').execute();
  return setups.find(isPending) ?? setupInForce(setups, asking) ?? setups[0] ?? null;
};

/** A holiday lies within. */
const LONGEST_ABSENCE = 14 * 24 * 60 * 60_000;

/**
 * The same, for somebody who looks at it from elsewhere. A computer that is gone for good could neither go on with its
 * setup nor cancel it, and would keep the website on its route for ever.
 */
export async function setupSeenBy(database: Database, asking: Asking) {
  const setup = await currentSetup(database, asking);
  if (!setup || !isPending(setup) || isOwn(setup, asking)) return setup;
  const since = new Date(Date.now() - LONGEST_ABSENCE);
  const released = await database
    .updateTable('workflow_setups')
    .set((row) => ({ state: 'canceled', revision: row('revision', '+', 1) }))
    .where('id', '=', setup.id)
    .where('state', 'in', ['preparing', 'attention'])
    .where('created_at', '<', since)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('runner_devices')
            .select('device_id')
            .whereRef('runner_devices.user_id', '=', 'workflow_setups.user_id')
            .whereRef('runner_devices.device_id', '=', 'workflow_setups.device_id')
            .where('seen_at', '>', since),
        ),
      ),
    )
    .returning('id')
    .executeTakeFirst();
  return released ? currentSetup(database, asking) : setup;
}

/** The setups of the route in force, and the pending one. */
export const liveSetups = (database: Database, siteId: string) =>
  setupsOf(database, siteId).where('state', '!=', 'canceled').execute();

/** Whether the right to run a website on somebody's computer hangs on the conversation that set it up. */
export async function keepsLocalWebsite(database: Database, chatId: string) {
  const setups = await database
    .selectFrom('workflow_setups')
    .select('target')
    .where('chat_id', '=', chatId)
    .where('state', '=', 'active')
    .execute();
  return setups.some(({ target }) => localRoute(target.mode));
}

/** What a conversation is told of the setup that it serves; nothing once that was canceled. */
export async function setupOfChat(database: Database, chatId: string) {
  const setups = await database
    .selectFrom('workflow_setups')
    .select(['id', 'state'])
    .where('chat_id', '=', chatId)
    .orderBy('created_at', 'desc')
    .execute();
  const [current] = setups.flatMap(({ id, state }) => (state === 'canceled' ? [] : { id, state }));
  return current ?? null;
}

/** Begins to prepare a route that the person has confirmed. The same operation again answers the same setup. */
export const beginSetup = (
  database: Database,
  asking: Asking,
  { operationId, revision, target }: { operationId: string; revision: number; target: Delivery },
): Promise<Setup> =>
  transaction(database, async (open) => {
    const { siteId, userId, deviceId } = asking;
    const begun = async () => {
      const setup = await open
        .selectFrom('workflow_setups')
        .selectAll()
        .where('id', '=', operationId)
        .executeTakeFirst();
      if (setup && (setup.site_id !== siteId || !isOwn(setup, asking)))
        throw new Refusal(409, USED);
      return setup;
    };
    const earlier = await begun();
    if (earlier) return earlier;
    if ((await settingOf(open, siteId)).revision !== revision) throw changedElsewhere('workflow');
    const setup = await open
      .insertInto('workflow_setups')
      .values({
        id: operationId,
        site_id: siteId,
        user_id: userId,
        device_id: deviceId,
        start_id: asking.startId ?? null,
        target: JSON.stringify(target),
      })
      .onConflict((conflict) => conflict.doNothing())
      .returningAll()
      .executeTakeFirst();
    if (setup) {
      await markAsLive(open, siteId);
      return setup;
    }
    const same = await begun();
    if (same) return same;
    throw new Refusal(
      409,
      'Another workflow change of this website is being prepared. Finish or cancel it first.',
    );
  });

/**
 * Whoever chooses how changes reach a website says by that that it is a live one. Only of such a website a backup
 * becomes a local copy.
 */
const markAsLive = (open: Database, siteId: string) =>
  open
    .updateTable('site_environments')
    .set((row) => ({ environment: 'production', revision: row('revision', '+', 1) }))
    .where('site_id', '=', siteId)
    .where('environment', '=', 'unclassified')
    .execute();

type Change = z.infer<typeof deliverySetupRequests.change.body>;

/** Ends a pending setup, or follows the replies that carry it on. The latter leave its revision alone. */
export const changeSetup = (database: Database, asking: Asking, change: Change): Promise<Setup> =>
  transaction(database, async (open) => {
    const { action } = change;
    const mayMove = action === 'cancel' || action === 'takeOver';
    const setup = await lockedSetup(open, asking, change.id, mayMove);
    const computer = { device_id: asking.deviceId, start_id: asking.startId ?? null };
    switch (action) {
      case 'cancel':
        if (setup.state === 'canceled') return setup;
        assertCurrent(setup, change.revision);
        return saved(open, setup, { state: 'canceled' });
      case 'takeOver':
        assertCurrent(setup, change.revision);
        return saved(open, setup, { state: 'attention', ...computer });
      case 'attach':
        await assertChat(open, asking, change.chatId);
        if (!isPending(setup)) throw new Refusal(409, ENDED);
        return update(open, setup, { state: 'preparing', chat_id: change.chatId, ...computer });
      case 'settle':
        if (!isPending(setup) || setup.chat_id !== change.chatId) return setup;
        return update(open, setup, { state: 'attention' });
    }
  });

/** Cancels the setups of people who may not go on with them any more. Nobody else could do either. */
export async function cancelLostSetups(open: Database, workspaceId: string) {
  const pending = await open
    .selectFrom('workflow_setups')
    .innerJoin('websites', 'websites.id', 'site_id')
    .select(['workflow_setups.id', 'site_id', 'user_id'])
    .where('workspace_id', '=', workspaceId)
    .where('state', 'in', ['preparing', 'attention'])
    .execute();
  for (const { id } of await plansWithoutPerson(open, workspaceId, pending, 'edit'))
    await open
      .updateTable('workflow_setups')
      .set((row) => ({ state: 'canceled', revision: row('revision', '+', 1) }))
      .where('id', '=', id)
      .where('state', 'in', ['preparing', 'attention'])
      .execute();
}

const ENDED = 'This setup is no longer pending.';

async function assertChat(open: Database, { siteId, userId }: Asking, chatId: string) {
  const chat = await open
    .selectFrom('chats')
    .select('id')
    .where('id', '=', chatId)
    .where('user_id', '=', userId)
    .where('site_id', '=', siteId)
    .executeTakeFirst();
  if (!chat) throw notFound('conversation');
}

function assertCurrent(setup: Setup, revision: number) {
  if (!isPending(setup)) throw new Refusal(409, ENDED);
  if (setup.revision !== revision) throw changedElsewhere('workflow setup');
}

/**
 * The person's own setup, as nobody else changes it until the transaction ends. One of another computer only where it
 * `mayMove`, and while nobody answers in it there.
 */
async function lockedSetup(
  open: Database,
  asking: Asking,
  id: string,
  mayMove = false,
): Promise<Setup> {
  const setup = await setupsOf(open, asking.siteId)
    .where('id', '=', id)
    .forUpdate()
    .executeTakeFirst();
  if (!setup) throw notFound('workflow setup');
  if (isOwn(setup, asking)) return setup;
  if (!mayMove || !isElsewhere(setup, asking)) throw new Refusal(403, ELSEWHERE);
  const reply = await presentAccesses(open).where('chat_id', '=', setup.chat_id).executeTakeFirst();
  if (reply) throw new Refusal(409, ANSWERED_ELSEWHERE);
  return setup;
}

const ANSWERED_ELSEWHERE =
  'Your other computer is still at work on this setup. Stop the response there first.';

/** What the agent of a setup says of itself in every request that changes something. */
export interface Sender extends Pick<Asking, 'deviceId' | 'startId' | 'formerStartId'> {
  id: string;
  chatId: string;
  revision: number;
}

/** The pending setup as its agent has read it, in the conversation that carries it on. */
export async function agentsSetup(
  open: Database,
  place: { siteId: string; userId: string },
  { id, chatId, revision, ...computer }: Sender,
): Promise<Setup> {
  const setup = await lockedSetup(open, { ...place, ...computer }, id);
  if (setup.chat_id !== chatId) throw new Refusal(409, 'This conversation does not own the setup.');
  assertCurrent(setup, revision);
  const { startId = setup.start_id } = computer;
  return startId === setup.start_id ? setup : update(open, setup, { start_id: startId });
}

/** A change that the agent has to read before its next one. */
export const saved = (
  open: Database,
  setup: Setup,
  changes: Omit<Changes<'workflow_setups'>, 'id' | 'site_id' | 'revision'>,
): Promise<Setup> => update(open, setup, { ...changes, revision: setup.revision + 1 });

function update(
  open: Database,
  { id }: Setup,
  changes: Changes<'workflow_setups'>,
): Promise<Setup> {
  return open
    .updateTable('workflow_setups')
    .set(written<'workflow_setups'>(changes))
    .where('id', '=', id)
    .returningAll()
    .executeTakeFirstOrThrow();
}
