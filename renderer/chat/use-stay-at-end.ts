import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';

/** Still the end: a few pixels are lost to rounding and to a line that has just been written. */
const CLOSE = 24;

/** Keeps the newest message in view while it grows, until the person scrolls away from it. */
export function useStayAtEnd(
  viewport: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
) {
  const stays = useRef(true);
  const [isAtEnd, setAtEnd] = useState(true);

  const goToEnd = useCallback(() => {
    stays.current = true;
    viewport.current?.scrollTo({ top: viewport.current.scrollHeight, behavior: 'instant' });
  }, [viewport]);

  useEffect(() => {
    const element = viewport.current;
    if (!element || !content.current) return;
    const onScroll = () => {
      const rest = element.scrollHeight - element.scrollTop - element.clientHeight;
      stays.current = rest < CLOSE;
      setAtEnd(stays.current);
    };
    const sizes = new ResizeObserver(() => stays.current && goToEnd());
    sizes.observe(content.current);
    sizes.observe(element);
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', onScroll);
    };
  }, [viewport, content, goToEnd]);

  return { isAtEnd, goToEnd };
}
