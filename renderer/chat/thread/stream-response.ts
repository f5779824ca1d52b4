import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import type { AiSelection, RunEvent } from '../../../shared/runs/index.ts';
import { type ReplyOutcome, type ReplyUpdate, ResponseEnded } from './messages.ts';
import { ReplyRecord } from './reply-record.ts';
import { GOES_ON, type RunBridge, RunReader } from './run-reader.ts';

type StreamOptions = {
  bridge: RunBridge;
  orgId: string;
  /** Ends with the conversation that shows the reply, and ends that, too, unless it goes on. */
  signal: AbortSignal;
  /** Gets the operation that stops the reply while there is one to stop. */
  onStop: (stop: (() => void) | undefined) => void;
  /** A new reply to a message that is saved first, or the one that a conversation has already. */
  reply:
    | { selection: AiSelection; save: () => Promise<{ chatId: string; messageId: string }> }
    | { joins: { chatId: string } };
};

/** One reply of an AI tool, from the person's message to its end. */
export async function* streamResponse({
  bridge,
  orgId,
  signal,
  onStop,
  reply,
}: StreamOptions): AsyncGenerator<ReplyUpdate, ReplyOutcome> {
  const run = new RunReader(bridge);
  const record = new ReplyRecord(orgId);
  const halt = () => run.halt();
  const end = () => (signal.reason === GOES_ON ? run.leave() : halt());
  signal.addEventListener('abort', end, { once: true });
  if (signal.aborted) end();
  onStop(() => {
    record.isStopped = true;
    halt();
  });

  try {
    if ('joins' in reply) {
      record.chatId = reply.joins.chatId;
      const snapshot = await run.join({ orgId, chatId: record.chatId });
      if (!snapshot) throw new ResponseEnded();
      yield record.resume(snapshot);
    } else {
      // A stopped reply doesn't wait for a service that is silent.
      const saved = await Promise.race([reply.save(), run.halted]);
      if (saved) {
        record.chatId = saved.chatId;
        run.start({ orgId, ...saved, selection: reply.selection });
      }
    }
    for await (const event of run.events()) {
      const update = record.apply(event);
      if (update) yield update;
    }
    for (const event of await run.lastWords()) {
      const update = record.applyLate(event);
      if (update) yield update;
    }
  } catch (reason) {
    if (reason instanceof ResponseEnded) throw reason;
    if (!run.isHalted) record.failure ||= failureText(reason, run.takeWaiting());
  } finally {
    await run.close();
    signal.removeEventListener('abort', end);
    onStop(undefined);
  }

  if (!run.isHalted) record.raiseDeferred();
  if (signal.aborted) record.isStopped = true;
  return record.outcome();
}

function failureText(reason: unknown, unread: readonly RunEvent[]) {
  const reported = unread.find((event) => event.type === 'error');
  return reported?.message || cloudErrorMessage(reason, 'The response could not be completed.');
}
