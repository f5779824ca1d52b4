import {
  createContext,
  type Dispatch,
  type ReactNode,
  type SetStateAction,
  useContext,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';

type Said = { text: string; place: Element; retry: () => unknown };
type SaidTogether = { all: Said[]; change: Dispatch<SetStateAction<Said[]>> };

const SaidContext = createContext<SaidTogether | undefined>(undefined);

/**
 * Whether it is said above all of this that nothing can be read: then no part says it as well, and each reads again when
 * that ends. What could not be read asks first whether it is so.
 */
export const SaidAbove = createContext({ isSaid: false, ask() {} });

/**
 * What one looks at together: parts of it that could not be read for the same reason say so once. What can be
 * seen alone, such as a dialog, has one of its own.
 */
export function SaidOnce({ children }: { children: ReactNode }) {
  const [all, change] = useState<Said[]>([]);
  const value = useMemo(() => ({ all, change }), [all]);
  return <SaidContext value={value}>{children}</SaidContext>;
}

/** Tells whether an earlier place says it already, and tries again for all of them. */
export function useSaidOnce(text: string, retry: (() => unknown) | undefined) {
  const place = useRef<HTMLDivElement>(null);
  const together = useContext(SaidContext);
  const change = together?.change;
  const isReading = retry !== undefined;
  const readAgain = useEffectEvent(() => retry?.());

  useLayoutEffect(() => {
    if (!change || !place.current || !text || !isReading) return;
    const own = { text, place: place.current, retry: () => readAgain() };
    change((all) => [...all, own].sort(asTheyStand));
    return () => change((all) => all.filter((said) => said !== own));
  }, [change, text, isReading]);

  const same = isReading && together ? together.all.filter((said) => said.text === text) : [];
  return {
    place,
    isSaid: same.length > 0 && same[0]?.place !== place.current,
    retryAll: () =>
      Promise.allSettled(same.length ? same.map((said) => said.retry()) : [retry?.()]),
  };
}

const asTheyStand = (one: Said, other: Said) =>
  one.place.compareDocumentPosition(other.place) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;
