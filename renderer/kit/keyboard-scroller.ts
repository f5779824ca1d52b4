/**
 * As a `ref`: what is larger than its place can be reached and scrolled by keyboard. What holds a control of
 * its own is reached by that, and the rest is no stop.
 */
export function keyboardScroller(element: HTMLElement | null) {
  if (!element) return;
  const sizes = new ResizeObserver(() => {
    const { scrollWidth, clientWidth, scrollHeight, clientHeight } = element;
    const isLarger = scrollWidth > clientWidth || scrollHeight > clientHeight;
    if (isLarger && !element.querySelector('a, button')) element.tabIndex = 0;
    else element.removeAttribute('tabindex');
  });
  for (const box of [element, ...element.children]) sizes.observe(box);
  return () => sizes.disconnect();
}
