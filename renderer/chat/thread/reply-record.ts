import {
  cleanTokenUsage,
  type RunEvent,
  type RunSnapshot,
  type ToolActivityStep,
} from '../../../shared/runs/index.ts';
import { tellActionsChanged } from '../../cloud/index.ts';
import { t } from '../../language/index.ts';
import { DeferredActions, raiseAppAction } from './app-actions.ts';
import type { ReplyOutcome, ReplyUpdate } from './messages.ts';

const TASK_TOOLS = new Set(['Save task changes', 'Create task', 'Record task progress']);

type DoneEvent = Extract<RunEvent, { type: 'done' }>;

/** What the events of a run make of its reply. */
export class ReplyRecord {
  chatId = '';
  failure = '';
  /** By the person, here or in another window. */
  isStopped = false;
  private readonly orgId: string;
  private readonly deferred = new DeferredActions();
  private activity: readonly ToolActivityStep[] = [];
  private done: DoneEvent | undefined;

  constructor(orgId: string) {
    this.orgId = orgId;
  }

  /** Takes over a reply that was written in part before. */
  resume({ activity, text, startedAt, usage: used }: RunSnapshot): ReplyUpdate {
    this.activity = activity;
    const usage = cleanTokenUsage(used);
    return { activity, startedAt, ...(usage && { usage }), ...(text && { text }) };
  }

  /** What an event changes in the reply; nothing for those that only count for its end. */
  apply(event: RunEvent): ReplyUpdate | undefined {
    switch (event.type) {
      case 'text':
        return { text: event.text };
      case 'tool':
        this.activity = withStep(this.activity, event.tool);
        if (event.tool.state === 'complete' && TASK_TOOLS.has(event.tool.name))
          tellActionsChanged(this.orgId);
        return { activity: this.activity };
      case 'usage': {
        const usage = cleanTokenUsage(event.usage);
        return usage && { usage };
      }
      case 'warning':
        return { warning: event.message || t('chat.chatrunTheReplyCouldNotBeSaved') };
      case 'error':
        this.failure = event.message || t('chat.chatrunTheProviderStopped');
        return;
      case 'app-action':
        if (!this.deferred.keep(event.appAction)) raiseAppAction(event.appAction, this.source);
        return;
      case 'done':
        this.done = event;
        if (event.canceled && !this.failure) this.isStopped = true;
        return ending(event);
    }
  }

  /** The same after the person has stopped the reply, which may have ended by itself in that moment. */
  applyLate(event: RunEvent): ReplyUpdate | undefined {
    if (event.type === 'done') {
      if (!event.canceled) this.isStopped = false;
      return ending(event);
    }
    const counts = event.type === 'warning' || (event.type === 'text' && event.text);
    return counts ? this.apply(event) : undefined;
  }

  outcome(): ReplyOutcome {
    if (this.failure) return { kind: 'failed', error: this.failure };
    return { kind: this.isStopped ? 'stopped' : 'complete' };
  }

  /** Begins what the agent has left for the time after its reply, if that has ended well. */
  raiseDeferred() {
    if (this.done && !this.done.canceled && !this.failure) this.deferred.raise(this.source);
  }

  private get source() {
    return { sourceOrgId: this.orgId, sourceChatId: this.chatId };
  }
}

const ending = ({ text, savedMessageId, keptMessageId, images }: DoneEvent): ReplyUpdate => ({
  ...(text && { text }),
  ...(savedMessageId && { savedMessageId }),
  ...(keptMessageId && { keptMessageId }),
  savedImages: images ?? [],
});

/** The step in its place, or at the end when it is new. */
function withStep(activity: readonly ToolActivityStep[], step: ToolActivityStep) {
  const index = activity.findIndex(({ id }) => id === step.id);
  return index < 0 ? [...activity, step] : activity.with(index, step);
}
