import { useCallback, useEffect, useState } from 'react';
import { type Route, readRoute, routeUrl } from '../routes/index.ts';

/** The page in the address. Every screen may change it, by a history entry and a "popstate" event. */
export function useRoute() {
  const desktop = Boolean(window.trellane);
  const [route, setRoute] = useState(() => readRoute(window.location, desktop));
  useEffect(() => {
    const readAgain = () => setRoute(readRoute(window.location, desktop));
    window.addEventListener('popstate', readAgain);
    window.addEventListener('hashchange', readAgain);
    return () => {
      window.removeEventListener('popstate', readAgain);
      window.removeEventListener('hashchange', readAgain);
    };
  }, [desktop]);
  const go = useCallback(
    (change: 'pushState' | 'replaceState', next: Route) => {
      window.history[change](null, '', routeUrl(next, desktop));
      setRoute(readRoute(window.location, desktop));
    },
    [desktop],
  );
  return {
    route,
    push: useCallback((next: Route) => go('pushState', next), [go]),
    replace: useCallback((next: Route) => go('replaceState', next), [go]),
  };
}
