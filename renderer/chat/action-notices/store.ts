import { useSyncExternalStore } from 'react';
import type { ActionNoticeItem } from '../../../shared/bridge/index.ts';

let notices: readonly ActionNoticeItem[] = [];
let isStarted = false;
const listeners = new Set<() => void>();

function replace(next: readonly ActionNoticeItem[]) {
  notices = next;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  const bridge = window.trellane;
  if (!isStarted && bridge) {
    isStarted = true;
    bridge.onActionNotices(replace);
    // The next push brings what could not be read now.
    bridge.actionNotices({ action: 'list' }).then(replace, () => {});
  }
  return () => void listeners.delete(listener);
}

/** The passwords that wait for the person, as the main process holds them: a reload of the window loses none. */
export const useActionNotices = () => useSyncExternalStore(subscribe, () => notices);
