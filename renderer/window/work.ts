import { createContext, useCallback, useContext, useEffect, useState } from 'react';

/** Told when something on the screens inside has begun, and answers how to tell of its end. */
export const WorkContext = createContext<(() => () => void) | undefined>(undefined);

/** What stands around a screen learns that it is at work. */
export function useReportedWork(isBusy: boolean) {
  const begin = useContext(WorkContext);
  useEffect(() => (isBusy ? begin?.() : undefined), [isBusy, begin]);
}

/** Whether anything inside a `WorkContext` with this `begin` is at work. */
export function useWorkInside() {
  const [works, setWorks] = useState(0);
  const begin = useCallback(() => {
    setWorks((count) => count + 1);
    return () => setWorks((count) => count - 1);
  }, []);
  return { isBusy: works > 0, begin };
}
