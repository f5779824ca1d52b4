import { type RefObject, useLayoutEffect } from 'react';

/** Scrolls each strip so that its selected tab is seen, whenever one of the values changes. */
export function useSelectedTabsInView(
  area: RefObject<HTMLElement | null>,
  visible: boolean,
  layout: unknown,
  width: number,
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the values say when, the page says where
  useLayoutEffect(() => {
    if (!visible) return;
    for (const tab of area.current?.querySelectorAll('[data-tab][data-selected]') ?? []) {
      const strip = tab.parentElement;
      if (!strip) continue;
      const start = strip.getBoundingClientRect().left + strip.clientLeft;
      const end = start + strip.clientWidth;
      const { left, right, width: tabWidth } = tab.getBoundingClientRect();
      if (left < start || tabWidth > strip.clientWidth) strip.scrollLeft += left - start;
      else if (right > end) strip.scrollLeft += right - end;
    }
  }, [area, visible, layout, width]);
}
