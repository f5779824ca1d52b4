import type { AppAction } from '../../../shared/runs/index.ts';
import { type AppActionSource, appActionEvent } from '../../window/index.ts';

export const raiseAppAction = (action: AppAction, source: AppActionSource) =>
  window.dispatchEvent(new CustomEvent(appActionEvent, { detail: { ...action, ...source } }));

/** What an agent begins only after its reply has ended well. */
export class DeferredActions {
  private readonly actions = new Map<string, { action: AppAction; sourceRunId?: string }>();

  /** Keeps the action when it is one to wait for; the latest counts. */
  keep(action: AppAction, runId: string): boolean {
    if (action.kind === 'study-start') this.actions.set(runId, { action, sourceRunId: runId });
    else if (action.kind === 'exploration-start') this.actions.set(action.chatId, { action });
    else return false;
    return true;
  }

  raise(source: AppActionSource) {
    for (const { action, ...own } of this.actions.values())
      raiseAppAction(action, { ...source, ...own });
  }
}
