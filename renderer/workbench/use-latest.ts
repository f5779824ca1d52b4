import { useCallback, useLayoutEffect, useRef } from 'react';

type Act<Values extends unknown[]> = (...values: Values) => void;

/** A function that stays the same and does what the latest drawing says: whoever holds it is not drawn anew. */
export function useLatest<Action extends Act<never[]>>(action: Action) {
  const latest = useRef(action);
  useLayoutEffect(() => {
    latest.current = action;
  });
  return useCallback((...values: Parameters<Action>) => latest.current(...values), []);
}
