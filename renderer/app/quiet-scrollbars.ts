const SETTLE = 900;

/** Marks every element while it is scrolled, and a moment longer, so that only then its bar is drawn. */
export function installQuietScrollbars(target: Document = document): () => void {
  const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>();
  function onScroll({ target: scrolled }: Event) {
    const element = scrolled instanceof Element ? scrolled : target.scrollingElement;
    if (!element) return;
    element.setAttribute('data-scrolling', '');
    clearTimeout(timers.get(element));
    timers.set(
      element,
      setTimeout(() => element.removeAttribute('data-scrolling'), SETTLE),
    );
  }
  target.addEventListener('scroll', onScroll, { capture: true, passive: true });
  return () => target.removeEventListener('scroll', onScroll, { capture: true });
}
