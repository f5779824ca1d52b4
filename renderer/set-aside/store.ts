import { useEffect, useSyncExternalStore } from 'react';
import type { SetAsideText } from '../../shared/bridge/index.ts';

let texts: readonly SetAsideText[] = [];
let isStarted = false;
const listeners = new Set<() => void>();

function replace(next: readonly SetAsideText[]) {
  texts = next;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  if (!isStarted) window.trellane?.onSetAside(replace);
  isStarted = true;
  return () => void listeners.delete(listener);
}

/** What was written on this computer and could not come to the cloud, of the person who is signed in. */
export function useSetAside() {
  const known = useSyncExternalStore(subscribe, () => texts);
  // Another person may have signed in since; the next push brings what could not be read now.
  useEffect(() => void window.trellane?.setAside({ action: 'list' }).then(replace, () => {}), []);
  return known;
}
