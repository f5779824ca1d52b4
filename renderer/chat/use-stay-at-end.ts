import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';

/** Still the end: a few pixels are lost to rounding and to a line that has just been written. */
const CLOSE = 24;

/** Keeps the newest message in view while it grows, until the person scrolls away from it. */
export function useStayAtEnd(
  viewport: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
) {
  const stays = useRef(true);
  /** Where the view was last brought to the end; the text may have grown since. */
  const broughtTo = useRef(0);
  const [isAtEnd, setAtEnd] = useState(true);

  const goToEnd = useCallback(() => {
    stays.current = true;
    setAtEnd(true);
    viewport.current?.scrollTo({ top: viewport.current.scrollHeight, behavior: 'instant' });
    broughtTo.current = viewport.current?.scrollTop ?? 0;
  }, [viewport]);

  /** Follows the text from now on if its end is in view, else stays where the person looks. */
  const stayHere = useCallback(() => {
    const element = viewport.current;
    if (!element) return;
    const rest = element.scrollHeight - element.scrollTop - element.clientHeight;
    stays.current = rest < CLOSE;
    setAtEnd(stays.current);
  }, [viewport]);

  useEffect(() => {
    const element = viewport.current;
    if (!element || !content.current) return;
    const onScroll = () => {
      const isOwn = stays.current && element.scrollTop === broughtTo.current;
      if (!isOwn) stayHere();
    };
    const sizes = new ResizeObserver(() => stays.current && goToEnd());
    sizes.observe(content.current);
    sizes.observe(element);
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', onScroll);
    };
  }, [viewport, content, goToEnd, stayHere]);

  return { isAtEnd, goToEnd, stayHere };
}
