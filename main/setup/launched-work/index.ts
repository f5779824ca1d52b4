import type { Session } from '../../account/session/index.ts';
import { keyedQueue } from '../../base/files/index.ts';
import { savedOutcome } from './conversation.ts';
import { carryOn, type Launched, type WorkLaunch } from './launch.ts';
import { changedTurn, keyOf, type Outcome, type WorkRecord, type WorkTarget } from './record.ts';
import { type RecordsOptions, WorkRecords } from './records.ts';

export { hasReply } from './conversation.ts';
export type { Launched, WorkLaunch } from './launch.ts';
export type { Outcome, WorkRecord, WorkTarget } from './record.ts';

export interface AiProcessesOptions extends RecordsOptions {
  session: () => Session | undefined;
  /** Whether the conversation is being answered at this moment. */
  isAnswering: (orgId: string, chatId: string) => boolean;
}

export type AiProcesses = ReturnType<typeof createAiProcesses>;

/**
 * AI work that the app itself begins for a person in a saved conversation. Whoever is unsure what came of a launch
 * repeats it: a task is sent once, and no second reply starts while one runs.
 */
export function createAiProcesses(options: AiProcessesOptions) {
  const { session, deviceId } = options;
  const records = new WorkRecords(options);
  const inTurn = keyedQueue();
  /** Stops that are still being recorded, by the reply's run id: its end must not overtake them. */
  const stops = new Map<string, Promise<void>>();

  function signedIn(): Session {
    const person = session();
    if (!person) throw new Error('Sign in before starting this work.');
    return person;
  }

  /** The signed-in person's record that owns this conversation. Replies ask for it while they are being launched. */
  async function forChat(
    orgId: string,
    chatId: string,
    { userId } = signedIn(),
  ): Promise<WorkRecord | undefined> {
    const record = await records.ownerOf(orgId, chatId);
    return record?.actorId === userId ? record : undefined;
  }

  type Turn = WorkRecord['turns'][number];
  /** Changes the turn that this reply answers, unless its end is known already. */
  async function changeRun(
    [orgId, chatId, runId]: [string, string, string],
    change: (turn: Turn) => Partial<Turn>,
  ) {
    const owner = await records.ownerOf(orgId, chatId).catch(() => undefined);
    if (!owner) return;
    await inTurn(owner.key, async () => {
      const record = await records.load(owner.key);
      const index = record?.turns.findIndex((turn) => turn.runId === runId) ?? -1;
      const turn = record?.turns[index];
      if (record && turn?.state === 'dispatched')
        await records.save(changedTurn(record, index, change(turn)));
    });
  }

  return {
    forChat,

    /** What is remembered of this work for the signed-in person on this computer. */
    async read(target: WorkTarget): Promise<WorkRecord | undefined> {
      const { userId } = signedIn();
      return records.load(keyOf(await deviceId(), userId, target));
    },

    /** How the last reply in this conversation of the work ended, also one with which the app has ended. */
    async outcomeOf(orgId: string, chatId: string): Promise<Outcome | undefined> {
      const person = signedIn();
      const record = await forChat(orgId, chatId, person);
      const turn = record?.turns.at(-1);
      return record && turn && savedOutcome(person.api, record, chatId, turn);
    },

    /** Sees to it that the operation has its conversation, its task and at most one reply at work. */
    async launch(launch: WorkLaunch): Promise<Launched> {
      const person = signedIn();
      const key = keyOf(await deviceId(), person.userId, launch);
      return inTurn(key, () =>
        carryOn({ ...options, records, isStopped: (id) => stops.has(id) }, launch, person, key),
      );
    },

    /** Records how a reply ended. Only after the person's own Stop it counts as canceled. */
    async settle(orgId: string, chatId: string, runId: string, outcome: Outcome): Promise<void> {
      await stops.get(runId)?.catch(() => {});
      await changeRun([orgId, chatId, runId], ({ stopRequested }) => ({
        state: 'settled',
        outcome: outcome === 'canceled' && !stopRequested ? 'interrupted' : outcome,
      }));
    },

    /** Records that the person stops a reply. The stop itself waits for none of this. */
    stopRequested(orgId: string, chatId: string, runId: string): Promise<void> {
      const recorded = changeRun([orgId, chatId, runId], () => ({ stopRequested: true })).finally(
        () => stops.delete(runId),
      );
      stops.set(runId, recorded);
      return recorded;
    },
  };
}
