import { randomUUID } from 'node:crypto';
import type { AiSelection, RunInput } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import { isFinalRefusal } from '../../base/errors/index.ts';
import { writeAsApp } from '../../cloud/apps-messages/index.ts';
import { findOrMakeChat, isRemoved, savedOutcome } from './conversation.ts';
import type { AiProcessesOptions } from './index.ts';
import { changedTurn, type Turn, type WorkRecord, type WorkTarget, withTurn } from './record.ts';
import type { WorkRecords } from './records.ts';

export interface WorkLaunch extends WorkTarget {
  /** The system skill that guides the work. */
  skill: string;
  /** Of a new conversation. */
  title: string;
  /** Another one than the recorded one begins anew; without one, the recorded one goes on. */
  operationId?: string;
  selection: AiSelection;
  /** A conversation to go on in, unless the operation has one of its own. */
  chatId?: string | undefined;
  /** Whether work goes on that has ended: always, or only when it was interrupted. */
  resume?: boolean | 'interrupted';
  /** The person's message that carries the task. */
  message: (kind: Turn['kind']) => string;
  /** Answers that message. Completes when the AI tool has started. */
  startRun: (run: RunInput) => Promise<unknown>;
}

export type Launched =
  | { record: WorkRecord; status: 'running' | 'settled' }
  /** The person stopped the reply before the AI tool had started. */
  | { record: WorkRecord; status: 'stopped' }
  /** The reply could not start; the task stays saved for the next launch. */
  | { record: WorkRecord; status: 'busy'; error: unknown };

/** Goes on from the last saved state. Every step is recorded before anything outside is done for it. */
export async function carryOn(
  options: AiProcessesOptions & { records: WorkRecords; isStopped: (runId: string) => boolean },
  launch: WorkLaunch,
  { userId, api, signal }: Session,
  key: string,
): Promise<Launched> {
  const { records } = options;
  const { orgId, selection } = launch;
  let record = await recordOf(options, launch, userId, key);
  let chatId = record.chatId ?? launch.chatId ?? (await findOrMakeChat(api, record));
  if (!record.chatId) record = await records.save({ ...record, chatId });
  /** Where the conversation was removed, the work begins in a new one. Otherwise the failure stands. */
  async function beginsAnew(failure: unknown) {
    if (!isFinalRefusal(failure) || !(await isRemoved(api, record))) return false;
    const requestedAt = new Date().toISOString();
    const anew = { ...record, requestedAt, chatId: null, turns: [newTurn('launch')] };
    chatId = await findOrMakeChat(api, anew);
    record = await records.save({ ...anew, chatId });
    return true;
  }
  const change = (last: Partial<Turn>) =>
    records.save(changedTurn(record, record.turns.length - 1, last));

  let resume = launch.resume ?? false;
  for (;;) {
    signal.throwIfAborted();
    const turn = record.turns.at(-1) as Turn;
    const { messageId } = turn;
    const isAnswered = options.isAnswering(orgId, chatId);
    switch (turn.state) {
      case 'intent':
        try {
          const message = { id: messageId, content: launch.message(turn.kind) };
          await writeAsApp(api, { orgId, chatId }, message);
        } catch (error) {
          if (await beginsAnew(error)) break;
          throw error;
        }
        record = await change({ state: 'saved' });
        break;

      case 'saved': {
        if (isAnswered) return { record, status: 'running' };
        const runId = randomUUID();
        record = await change({ state: 'dispatched', runId });
        try {
          await launch.startRun({ runId, orgId, chatId, messageId, selection });
          return { record, status: 'running' };
        } catch (error) {
          record = await change({ state: 'saved', runId: null });
          if (options.isStopped(runId)) return { record, status: 'stopped' };
          if (await beginsAnew(error)) break;
          return { record, status: 'busy', error };
        }
      }

      case 'dispatched':
        if (isAnswered) return { record, status: 'running' };
        // The app ended with the reply, so that only its conversation can tell how far it came.
        record = await change({
          state: 'settled',
          outcome: await savedOutcome(api, record, chatId, turn),
        });
        break;

      case 'settled':
        if (!resume || (resume === 'interrupted' && turn.outcome !== 'interrupted'))
          return { record, status: 'settled' };
        if (isAnswered) return { record, status: 'running' };
        record = await records.save({
          ...record,
          turns: withTurn(record.turns, newTurn('resume')),
        });
        resume = false;
    }
  }
}

async function recordOf(
  { records, deviceId }: AiProcessesOptions & { records: WorkRecords },
  { process, skill, title, operationId, orgId, siteId, chatId }: WorkLaunch,
  actorId: string,
  key: string,
): Promise<WorkRecord> {
  const saved = await records.load(key);
  if (saved && (!operationId || saved.operationId === operationId)) return saved;
  return records.save({
    schema: 1,
    key,
    process,
    skill,
    operationId: operationId ?? randomUUID(),
    actorId,
    orgId,
    siteId,
    deviceId: await deviceId(),
    title,
    requestedAt: new Date().toISOString(),
    chatId: chatId ?? null,
    turns: [newTurn('launch')],
  });
}

const newTurn = (kind: Turn['kind']): Turn => ({
  messageId: randomUUID(),
  kind,
  runId: null,
  state: 'intent',
});
