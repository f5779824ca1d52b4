import { firstShown } from './focus.ts';

/** Where the focus was: the control that had it, and its spot in the page, which outlives it. */
type Place = { control: HTMLElement; spot: Range };

/** Whatever puts the focus somewhere itself when a control goes has done so by then. */
const SETTLED = 100;
/** Most answers are there by then, and the control that waited for one works again. */
const ANSWERED = 1000;

const CONTROLS = 'a, button, input, select, textarea, summary, [role=option], [role^=menuitem]';
const HEADING = 'h1[tabindex="-1"]';

let lost: Place | undefined;
let changes: MutationObserver | undefined;

/**
 * Keeps the keyboard's place in the page. A control that is disabled while something is done loses the focus by that,
 * and gets it back; where it is gone, the person goes on beside it.
 */
export function keepKeyboardPlace() {
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    const place = placeOf(target);
    if (!place || relatedTarget) return;
    if (document.activeElement === target) return awaitWindow(place);
    const isTaken = !canHold(place.control);
    // One that is removed is told of it before.
    queueMicrotask(() => {
      if (isTaken || !place.control.isConnected) returnFocus(place);
    });
  });
  document.addEventListener('focusin', () => {
    if (lost && !isOpen(lost)) giveUp();
  });
}

/** While the whole window is left, for a browser perhaps, nothing tells of a control that goes. */
function awaitWindow(place: Place) {
  const look = () => {
    if (document.activeElement === document.body) returnFocus(place);
  };
  window.addEventListener('focus', look, { once: true });
}

/** Where the person is, also while the control that they have pressed is busy. */
export const currentPlace = () => lost ?? placeOf(document.activeElement);

function placeOf(control: EventTarget | null): Place | undefined {
  if (!(control instanceof HTMLElement) || control === document.body) return undefined;
  const spot = document.createRange();
  spot.selectNode(control);
  return { control, spot };
}

/** Gives the focus back as soon as the control can have it, and to what is nearest meanwhile. */
export function returnFocus(place: Place) {
  place.control.focus();
  if (document.activeElement === place.control) return;
  giveUp();
  lost = place;
  changes = new MutationObserver(() => {
    if (isOpen(place) && canHold(place.control)) place.control.focus();
  });
  changes.observe(document.body, { subtree: true, childList: true, attributes: true });
  // What lay above the page gives the focus back itself.
  const isAbove = place.spot.startContainer === document.body;
  setTimeout(goBeside, place.control.isConnected || isAbove ? ANSWERED : SETTLED, place);
}

function giveUp() {
  changes?.disconnect();
  lost = undefined;
}

const canHold = (control: HTMLElement) => !control.matches(':disabled') && isShown(control);

const isShown = (element: HTMLElement) =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true });

/** Nobody has gone elsewhere: what has the focus, if anything, only lies around the place. */
const isOpen = ({ spot }: Place) => document.activeElement?.contains(spot.startContainer) ?? true;

function goBeside(place: Place) {
  if (lost !== place || !isOpen(place)) return;
  const nearest = nearestTo(place);
  const element = firstShown(HEADING, nearest) ?? nearest;
  if (!element.hasAttribute('tabindex')) element.tabIndex = -1;
  element.focus({ preventScroll: true });
  if (!place.control.isConnected) giveUp();
}

/** What stands beside a control that has gone, or else around it. Of a panel that is hidden, the one shown in its place. */
function nearestTo({ control, spot }: Place): HTMLElement {
  let { startContainer: around, startOffset: at } = spot;
  for (let isGone = !isShown(control); ; isGone = true) {
    const nodes = isGone ? [...around.childNodes] : [];
    const beside = [...nodes.slice(at), ...nodes.slice(0, at).reverse()];
    const nearest = [...beside, around].find(canBeRead);
    if (nearest) return nearest;
    const parent = around.parentNode ?? document.body;
    at = [...parent.childNodes].indexOf(around as ChildNode);
    around = parent;
  }
}

/** Another control might be pressed by mistake. */
const canBeRead = (node: Node): node is HTMLElement =>
  node instanceof HTMLElement && !node.matches(CONTROLS) && isShown(node) && !isPassedBy(node);

/** The Tab key leaves out all that lies in an element with an order of its own, once that can have the focus itself. */
const isPassedBy = (element: HTMLElement) =>
  !['', 'normal'].includes(getComputedStyle(element).getPropertyValue('reading-flow'));
