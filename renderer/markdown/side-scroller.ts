/** As a `ref`: what is wider than its place can be reached and scrolled by keyboard, the rest is no stop. */
export function sideScroller(element: HTMLElement | null) {
  if (!element) return;
  const sizes = new ResizeObserver(() => {
    if (element.scrollWidth > element.clientWidth) element.tabIndex = 0;
    else element.removeAttribute('tabindex');
  });
  for (const box of [element, ...element.children]) sizes.observe(box);
  return () => sizes.disconnect();
}
