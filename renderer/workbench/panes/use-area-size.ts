import { type RefObject, useLayoutEffect, useState } from 'react';

/** The measured size of the element; until then a usual one. */
export function useAreaSize(element: RefObject<HTMLElement | null>) {
  const [size, setSize] = useState({ width: 1000, height: 600 });
  useLayoutEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => {
      if (entry) setSize({ width: entry.contentRect.width, height: entry.contentRect.height });
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return size;
}
