import type { AppAction } from '../../../shared/runs/index.ts';

/** Raised on the window with what an agent asks of the app. */
export const appActionEvent = 'trellane:app-action';

type Source = { sourceOrgId: string; sourceChatId: string; sourceRunId?: string };

export const raiseAppAction = (action: AppAction, source: Source) =>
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

  raise(source: Source) {
    for (const { action, ...own } of this.actions.values())
      raiseAppAction(action, { ...source, ...own });
  }
}
