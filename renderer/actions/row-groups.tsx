import { type ReactNode, useEffect, useRef, useState } from 'react';

const GROUP = 30;
/** Beyond what is seen, so that fast scrolling meets no gap. */
export const MARGIN = '1000px';
/** Of a row that was never drawn. */
const LIKELY_HEIGHT = 66;

type RowGroupsProps<Item extends { id: string }> = {
  items: readonly Item[];
  label: string;
  children: (item: Item, index: number) => ReactNode;
};

/** A long list in parts, of which only those near the view are drawn. */
export function RowGroups<Item extends { id: string }>(props: RowGroupsProps<Item>) {
  const { items, label, children } = props;
  const groups = Array.from(
    { length: Math.ceil(items.length / GROUP) },
    (_, index) => index * GROUP,
  );
  return (
    <div>
      {groups.map((start) => {
        const rows = items.slice(start, start + GROUP);
        return (
          <Group key={start} label={label} count={rows.length} isFirst={start === 0}>
            {() => rows.map((item, index) => children(item, start + index))}
          </Group>
        );
      })}
    </div>
  );
}

type GroupProps = { label: string; count: number; isFirst: boolean; children: () => ReactNode };

function Group({ label, count, isFirst, children }: GroupProps) {
  const list = useRef<HTMLUListElement>(null);
  const [isNear, setNear] = useState(isFirst);
  const [height, setHeight] = useState<number>();
  useEffect(() => {
    const { current } = list;
    if (!current) return;
    const observer = new IntersectionObserver(
      ([seen]) => {
        if (!seen) return;
        // Whoever works in a row must not lose it.
        const isHeld = current.contains(document.activeElement);
        if (!seen.isIntersecting && !isHeld) setHeight(seen.boundingClientRect.height);
        setNear(seen.isIntersecting || isHeld);
      },
      { root: scrollerOf(current), rootMargin: MARGIN },
    );
    observer.observe(current);
    return () => observer.disconnect();
  }, []);
  return (
    <ul
      ref={list}
      aria-label={label}
      className="action-rows"
      style={isNear ? undefined : { height: height || count * LIKELY_HEIGHT }}
    >
      {isNear && children()}
    </ul>
  );
}

/** What scrolls the list; nothing where that is the page itself. */
export function scrollerOf({ parentElement }: Element): Element | null {
  if (!parentElement || /auto|scroll/.test(getComputedStyle(parentElement).overflowY))
    return parentElement;
  return scrollerOf(parentElement);
}
