// One press does one thing. By the second click of a double-click, or while Enter is held, something else may have taken
// the place of what was pressed: the next row of a list, the first button of a dialog. What is there to be pressed
// again and again has `data-repeats`.

const WRITES_LINES = 'textarea, [contenteditable]';

function ignoreRepeated(event: MouseEvent | KeyboardEvent) {
  const isRepeated =
    'key' in event
      ? event.key === 'Enter' && event.repeat && !isIn(event, WRITES_LINES)
      : event.detail > 1;
  if (!isRepeated || isIn(event, '[data-repeats]')) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

const isIn = ({ target }: Event, places: string) =>
  target instanceof Element && target.closest(places) !== null;

globalThis.window?.addEventListener('click', ignoreRepeated, { capture: true });
globalThis.window?.addEventListener('keydown', ignoreRepeated, { capture: true });
