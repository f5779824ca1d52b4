// One press does one thing. By the second click of a double-click, or while Enter is held, something else may have taken
// the place of what was pressed: the next row of a list, the first button of a dialog. What is there to be pressed
// again and again has `data-repeats`.

const WRITES_LINES = 'textarea, [contenteditable]';
const DOUBLE_CLICK = 500;
const SAME_PLACE = 5;

const isIn = ({ target }: Event, places: string) =>
  target instanceof Element && target.closest(places) !== null;

const isHeldEnter = (event: KeyboardEvent) =>
  event.key === 'Enter' && event.repeat && !isIn(event, WRITES_LINES);

let last: PointerEvent | undefined;
let isSecond = false;

/**
 * Menus open, and dialogs close, before there is a click whose count tells the second one. A place that can be dragged
 * stays the same, and is free to be pressed again.
 */
function isSecondPress(event: PointerEvent) {
  if (event.type === 'pointerup') return isSecond;
  isSecond =
    last !== undefined &&
    event.button === 0 &&
    event.timeStamp - last.timeStamp < DOUBLE_CLICK &&
    Math.hypot(event.clientX - last.clientX, event.clientY - last.clientY) < SAME_PLACE &&
    (event.target !== last.target || isIn(event, 'button'));
  last = event;
  return isSecond;
}

function ignore<Name extends keyof WindowEventMap>(
  name: Name,
  isRepeated: (event: WindowEventMap[Name]) => boolean,
) {
  const listener = (event: WindowEventMap[Name]) => {
    if (!isRepeated(event) || isIn(event, '[data-repeats]')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  globalThis.window?.addEventListener(name, listener, { capture: true });
}

ignore('click', ({ detail }) => detail > 1);
ignore('keydown', isHeldEnter);
ignore('pointerdown', isSecondPress);
ignore('pointerup', isSecondPress);
