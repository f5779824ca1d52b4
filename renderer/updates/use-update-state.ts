import { useEffect, useState } from 'react';
import type { UpdateState } from '../../shared/bridge/index.ts';

/** Where the app's own update stands; nothing until the main process has answered. */
export function useUpdateState() {
  const [state, setState] = useState<UpdateState>();
  useEffect(() => {
    const bridge = window.trellane;
    if (!bridge) return;
    const stop = bridge.onUpdateEvent(setState);
    bridge.updates({ action: 'status' }).then(
      // What was told meanwhile is newer.
      (answer) => setState((told) => told ?? answer),
      () => {},
    );
    return stop;
  }, []);
  return state;
}
