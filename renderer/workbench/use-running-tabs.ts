import { useEffect, useRef, useState } from 'react';
import { tabsOf, type WorkbenchLayout } from './layout/index.ts';

type CancelResponse = () => void;

/** The tabs whose response is running, and how each is stopped. */
export function useRunningTabs(
  layout: WorkbenchLayout,
  onBusy: (running: boolean) => void,
  onEnded: (tabId: string) => void,
) {
  const running = useRef(new Set<string>());
  const cancels = useRef(new Map<string, CancelResponse>());
  const [published, setPublished] = useState<ReadonlySet<string>>(running.current);

  function report(tabId: string, isRunning: boolean) {
    if (running.current.has(tabId) === isRunning) return;
    if (isRunning) running.current.add(tabId);
    else running.current.delete(tabId);
    setPublished(new Set(running.current));
    onBusy(running.current.size > 0);
    if (!isRunning) onEnded(tabId);
  }

  // A tab can go without a last word: its conversation was deleted elsewhere.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of the layout takes tabs away
  useEffect(() => {
    const present = new Set(
      Object.values(layout.views)
        .flatMap(tabsOf)
        .map(({ id }) => id),
    );
    for (const tabId of [...running.current]) if (!present.has(tabId)) report(tabId, false);
  }, [layout]);

  return {
    runningTabs: published,
    isRunning: (tabId: string) => running.current.has(tabId),
    cancel: (tabId: string) => cancels.current.get(tabId)?.(),
    report,
    /** The operation that stops the tab's response; none when there is none to stop. */
    register(tabId: string, cancel: CancelResponse | undefined) {
      if (cancel) cancels.current.set(tabId, cancel);
      else cancels.current.delete(tabId);
    },
  };
}
