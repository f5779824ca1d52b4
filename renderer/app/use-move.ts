import { useEffect, useEffectEvent } from 'react';
import { type Route, routeElsewhere } from '../routes/index.ts';
import type { WindowState, WindowStore } from '../window/index.ts';

/** So long it is said where somebody is now who went there themselves. */
const READING = 8000;

/** Whoever comes from one workspace to another stands on a page that this one has. */
export function useMove(
  store: WindowStore,
  { moved }: WindowState,
  { route, replace }: { route: Route; replace: (route: Route) => void },
) {
  const follow = useEffectEvent(() => {
    // Whoever didn't ask for another workspace would go on in a page of the same looks.
    if (moved?.isClosed) replace({ page: 'chat' });
    else if (window.trellane) replace(routeElsewhere(route));
  });
  useEffect(() => {
    if (!moved) return;
    follow();
    if (moved.isClosed) return;
    const timer = setTimeout(() => store.hasArrived(), READING);
    return () => clearTimeout(timer);
  }, [store, moved]);
}
