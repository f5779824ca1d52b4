import { tabsOf, type WorkbenchLayout } from './layout/index.ts';
import type { WorkbenchStore } from './workbench-store.ts';

type CancelResponse = () => void;

/** The tabs whose response is running, and how each is stopped. */
export class RunningTabs {
  private readonly workbench: WorkbenchStore;
  private readonly cancels = new Map<string, CancelResponse>();

  constructor(workbench: WorkbenchStore) {
    this.workbench = workbench;
  }

  report(tabId: string, isRunning: boolean) {
    const running = new Set(this.workbench.getState().runningTabs);
    if (running.has(tabId) === isRunning) return;
    if (isRunning) running.add(tabId);
    else running.delete(tabId);
    this.workbench.change({ runningTabs: running });
    this.workbench.around.setBusy(running.size > 0);
    if (!isRunning) this.workbench.closing.ended(tabId);
  }

  /** A tab can go without a last word: its conversation was deleted elsewhere. */
  endThoseGone({ views }: WorkbenchLayout) {
    const present = new Set(
      Object.values(views)
        .flatMap(tabsOf)
        .map(({ id }) => id),
    );
    for (const tabId of this.workbench.getState().runningTabs)
      if (!present.has(tabId)) this.report(tabId, false);
  }

  cancel(tabId: string) {
    this.cancels.get(tabId)?.();
  }

  /** The operation that stops the tab's response; none when there is none to stop. */
  register = (tabId: string, cancel: CancelResponse | undefined) => {
    if (cancel) this.cancels.set(tabId, cancel);
    else this.cancels.delete(tabId);
  };
}
