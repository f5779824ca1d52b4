import type { AppAction } from '../../../shared/runs/index.ts';
import { type AppActionSource, appActionEvent } from '../../window/index.ts';

export const raiseAppAction = (action: AppAction, source: AppActionSource) =>
  window.dispatchEvent(new CustomEvent(appActionEvent, { detail: { ...action, ...source } }));

/** What the window begins only after the agent's reply has ended well. */
export class DeferredActions {
  private readonly actions = new Map<string, AppAction>();

  /** Keeps the action when it is one to wait for; the latest for each conversation counts. */
  keep(action: AppAction): boolean {
    if (action.kind !== 'exploration-start') return false;
    this.actions.set(action.chatId, action);
    return true;
  }

  raise(source: AppActionSource) {
    for (const action of this.actions.values()) raiseAppAction(action, source);
  }
}
