import { useCallback, useMemo, useRef, useState } from 'react';
import type { Route } from '../routes/index.ts';
import type { SetupVisit } from '../window/index.ts';

const isSetup = (page: string) => page === 'websites' || page === 'get-started';

/** Remembers where people come from when they begin to set up a website, also by detours on the way. */
export function useSetupVisits(route: Route, scope: string, push: (route: Route) => void) {
  const [number, setNumber] = useState(0);
  const [isResumed, setResumed] = useState(true);
  const current = useRef(route);
  current.current = route;
  const cameFrom = useRef<{ scope: string; route: Route }>(undefined);

  /** Told of every page that a person opens, before it is there. */
  const enter = useCallback(
    (page: string) => {
      if (page === 'websites') setNumber((count) => count + 1);
      setResumed(false);
      if (isSetup(page) && cameFrom.current?.scope !== scope)
        cameFrom.current = { scope, route: current.current };
    },
    [scope],
  );
  const finishLater = useCallback(() => {
    const from = cameFrom.current?.scope === scope ? cameFrom.current.route : undefined;
    cameFrom.current = undefined;
    push(from && !isSetup(from.page) ? from : { page: 'chat' });
  }, [scope, push]);

  const visit: SetupVisit = useMemo(
    () => ({
      number,
      startsNew: number > 0 && route.page === 'websites',
      isResumed,
      finishLater,
    }),
    [number, route.page, isResumed, finishLater],
  );
  return { visit, enter };
}
