import type { TrellaneBridge } from '../../../shared/bridge/index.ts';
import { cloudErrorMessage } from '../../../shared/errors/index.ts';
import {
  type AiSelection,
  cleanTokenUsage,
  type RunEvent,
  type ToolActivityStep,
} from '../../../shared/runs/index.ts';
import { taskChangedEvent } from '../../cloud/index.ts';
import { t } from '../../language/index.ts';
import { DeferredActions, raiseAppAction } from './app-actions.ts';
import { type ReplyOutcome, type ReplyUpdate, ResponseEnded } from './messages.ts';

const TASK_TOOLS = new Set(['Save task changes', 'Create task', 'Record task progress']);

type StreamOptions = {
  bridge: Pick<TrellaneBridge, 'run' | 'runAttach' | 'cancel' | 'onRunEvent'>;
  orgId: string;
  /** Ends the reply together with the conversation that shows it. */
  signal: AbortSignal;
  /** Gets the operation that stops the reply while there is one to stop. */
  onStop: (stop: (() => void) | undefined) => void;
  /** A new reply to a message that is saved first, or the one that a conversation has already. */
  reply:
    | { selection: AiSelection; save: () => Promise<{ chatId: string; messageId: string }> }
    | { joins: { chatId: string } };
};

/** One reply of an AI tool, from the person's message to its end. */
export async function* streamResponse(
  options: StreamOptions,
): AsyncGenerator<ReplyUpdate, ReplyOutcome> {
  const { bridge, orgId, signal, reply, onStop } = options;
  const deferred = new DeferredActions();
  let runId = '';
  let chatId = '';
  let activity: readonly ToolActivityStep[] = [];
  let stopped = false;
  let done: Extract<RunEvent, { type: 'done' }> | undefined;
  let failure = '';
  let refusal: { reason: unknown } | undefined;
  let cancellation: Promise<unknown> | undefined;

  const events: RunEvent[] = [];
  let wake = () => {};
  const unsubscribe = bridge.onRunEvent((event) => {
    if (runId && event.runId !== runId) return;
    events.push(event);
    wake();
  });

  const isHalted = () => stopped || signal.aborted;
  const halt = () => {
    if (runId) cancellation ??= bridge.cancel(runId).catch(() => {});
    wake();
  };
  signal.addEventListener('abort', halt, { once: true });
  onStop(() => {
    stopped = true;
    halt();
  });

  /** What an event changes in the reply; nothing for those that only count for its end. */
  function apply(event: RunEvent): ReplyUpdate | undefined {
    switch (event.type) {
      case 'text':
        return { text: event.text };
      case 'tool':
        activity = withStep(activity, event.tool);
        if (event.tool.state === 'complete' && TASK_TOOLS.has(event.tool.name))
          window.dispatchEvent(new Event(taskChangedEvent));
        return { activity };
      case 'usage': {
        const usage = cleanTokenUsage(event.usage);
        return usage && { usage };
      }
      case 'warning':
        return { warning: event.message || t('chat.chatrunTheReplyCouldNotBeSaved') };
      case 'error':
        failure = event.message || t('chat.chatrunTheProviderStopped');
        return;
      case 'app-action':
        if (!deferred.keep(event.appAction, runId))
          raiseAppAction(event.appAction, { sourceOrgId: orgId, sourceChatId: chatId });
        return;
      case 'done':
        done = event;
        if (event.canceled && !failure) stopped = true;
        return ending(event);
    }
  }

  try {
    if ('joins' in reply) {
      chatId = reply.joins.chatId;
      const snapshot = await bridge.runAttach({ orgId, chatId });
      if (!snapshot) throw new ResponseEnded();
      runId = snapshot.runId;
      activity = snapshot.activity;
      // What arrived before the snapshot is applied once more: every event carries whole values.
      events.push(...events.splice(0).filter((event) => event.runId === runId));
      const usage = cleanTokenUsage(snapshot.usage);
      yield { activity, ...(usage && { usage }), ...(snapshot.text && { text: snapshot.text }) };
      if (isHalted()) halt();
    } else {
      const saved = await reply.save();
      chatId = saved.chatId;
      if (!isHalted()) {
        runId = crypto.randomUUID();
        events.length = 0;
        bridge.run({ runId, orgId, ...saved, selection: reply.selection }).catch((reason) => {
          refusal = { reason };
          wake();
        });
      }
    }
    if (runId) {
      while (!done && !isHalted()) {
        if (!events.length && !refusal)
          await new Promise<void>((resolve) => {
            wake = resolve;
          });
        for (const event of events.splice(0)) {
          const update = apply(event);
          if (update) yield update;
        }
        if (refusal && !done && !isHalted()) throw refusal.reason;
      }
    }
    if (cancellation) {
      await cancellation;
      // The run sends its last words before it answers the cancellation.
      for (const event of events.splice(0)) {
        if (event.type === 'done' && !event.canceled) stopped = false;
        if (event.type === 'done') yield ending(event);
        else if (event.type === 'warning' || (event.type === 'text' && event.text))
          yield apply(event) ?? {};
      }
    }
  } catch (reason) {
    if (reason instanceof ResponseEnded) throw reason;
    if (!isHalted()) failure ||= failureText(reason, events);
  } finally {
    await cancellation;
    unsubscribe();
    signal.removeEventListener('abort', halt);
    onStop(undefined);
  }

  const endedByItself = done && !done.canceled && !failure && !cancellation && !isHalted();
  if (endedByItself) deferred.raise({ sourceOrgId: orgId, sourceChatId: chatId });
  if (failure) return { kind: 'failed', error: failure };
  return { kind: stopped || signal.aborted ? 'stopped' : 'complete' };
}

const ending = ({ text, savedMessageId, images }: Extract<RunEvent, { type: 'done' }>) => ({
  ...(text && { text }),
  ...(savedMessageId && { savedMessageId }),
  savedImages: images ?? [],
});

/** The step in its place, or at the end when it is new. */
function withStep(activity: readonly ToolActivityStep[], step: ToolActivityStep) {
  const index = activity.findIndex(({ id }) => id === step.id);
  return index < 0 ? [...activity, step] : activity.with(index, step);
}

function failureText(reason: unknown, events: readonly RunEvent[]) {
  const reported = events.find((event) => event.type === 'error');
  return reported?.message || cloudErrorMessage(reason, 'The response could not be completed.');
}
