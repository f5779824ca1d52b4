import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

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

  const follow = useCallback(
    (follows: boolean) => {
      stays.current = follows;
      setAtEnd(follows);
      // The browser holds on to the line that is read, which is the wrong one at the end.
      viewport.current?.style.setProperty('overflow-anchor', follows ? 'none' : 'auto');
    },
    [viewport],
  );

  const goToEnd = useCallback(() => {
    follow(true);
    viewport.current?.scrollTo({ top: viewport.current.scrollHeight, behavior: 'instant' });
    broughtTo.current = viewport.current?.scrollTop ?? 0;
  }, [viewport, follow]);

  /** Follows the text from now on if its end is in view, else stays where the person looks. */
  const stayHere = useCallback(() => {
    const element = viewport.current;
    if (element) follow(element.scrollHeight - element.scrollTop - element.clientHeight < CLOSE);
  }, [viewport, follow]);

  // Before anybody looks what is in view: else the beginning would be drawn as well.
  useLayoutEffect(() => {
    if (stays.current) goToEnd();
  }, [goToEnd]);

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
