import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';

const ROW_HEIGHT = 28;
/** Rows drawn beyond what is seen, so that neither scrolling nor the Tab key meets a gap. */
const MARGIN = 10;
/** A list of so many rows is drawn whole: a screen reader finds all of it, wherever it is scrolled. */
const SHORT = 50;

type RowWindowProps<Item extends { id: string }> = {
  items: readonly Item[];
  /** The row that comes into view when it is chosen. */
  chosenId?: string;
  children: (item: Item) => ReactNode;
};

/** A list of which, when it is long, only the rows near the visible part are drawn. */
export function RowWindow<Item extends { id: string }>({
  items,
  chosenId,
  children,
}: RowWindowProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const [range, setRange] = useState({ first: 0, end: 2 * MARGIN });
  const isShort = items.length <= SHORT;
  const { first, end } = isShort ? { first: 0, end: SHORT } : range;

  useLayoutEffect(() => {
    const scroller = list.current?.closest('[data-row-scroller]');
    if (!scroller || isShort) return;
    const update = () => {
      if (!list.current) return;
      const seen = scroller.getBoundingClientRect();
      const above = seen.top - list.current.getBoundingClientRect().top;
      const next = {
        first: Math.max(0, Math.floor(above / ROW_HEIGHT) - MARGIN),
        end: Math.max(0, Math.ceil((above + seen.height) / ROW_HEIGHT) + MARGIN),
      };
      setRange((known) => (known.first === next.first && known.end === next.end ? known : next));
    };
    update();
    // What stands above the list can grow as well.
    const sizes = new ResizeObserver(update);
    sizes.observe(scroller);
    for (const child of scroller.children) sizes.observe(child);
    // Before the next frame is painted, however far it goes.
    const onScroll = () => flushSync(update);
    scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      scroller.removeEventListener('scroll', onScroll);
    };
  }, [isShort]);

  const chosen = items.findIndex(({ id }) => id === chosenId);
  const isListed = chosen >= 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a row that only gets another place moves nothing
  useLayoutEffect(() => {
    const scroller = list.current?.closest('[data-row-scroller]');
    if (!scroller || !list.current || !isListed) return;
    const seen = scroller.getBoundingClientRect();
    const place = list.current.getBoundingClientRect().top + chosen * ROW_HEIGHT;
    if (place >= seen.top && place + 2 * ROW_HEIGHT <= seen.bottom) return;
    scroller.scrollTop += place - (seen.top + seen.bottom - ROW_HEIGHT) / 2;
  }, [chosenId, isListed]);

  return (
    <div
      ref={list}
      style={{
        boxSizing: 'border-box',
        height: items.length * ROW_HEIGHT,
        paddingTop: Math.min(first, items.length) * ROW_HEIGHT,
      }}
    >
      {items.slice(first, end).map(children)}
    </div>
  );
}
