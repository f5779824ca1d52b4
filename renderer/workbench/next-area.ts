import { focusSurface, surfaceId } from './panes/index.ts';

/** The parts of the window, in the order in which one sees them. */
const AREAS = '.side-panel, .context-drawer, .pane, .management-page, .status-bar';
/** Where the focus goes in an area, the best place first. */
const PLACES = ['[aria-current="page"]', 'h1', '.page-name', 'button:not(.side-title *)', 'button'];

/** Leads to the next area of the window, or the one before, around the ends. */
export function focusNextArea(step: 1 | -1) {
  const areas = [...document.querySelectorAll(AREAS)].filter((area) =>
    area.checkVisibility({ visibilityProperty: true }),
  );
  const { activeElement } = document;
  const current = areas.findIndex(
    (area) => area.contains(activeElement) || surfaceOf(area)?.contains(activeElement),
  );
  const next = areas.at(current < 0 && step < 0 ? -1 : (current + step) % areas.length);
  if (!next) return;
  const tab = selectedTab(next);
  if (tab) return focusSurface(tab);
  const places = PLACES.map((selector) => next.querySelector<HTMLElement>(selector));
  places.find((place) => place !== null)?.focus();
}

const selectedTab = (pane: Element) =>
  pane.querySelector<HTMLElement>('[data-tab][data-selected]')?.dataset.tab;

/** What a pane shows does not lie within it. */
function surfaceOf(pane: Element) {
  const tab = selectedTab(pane);
  return tab === undefined ? null : document.getElementById(surfaceId(tab));
}
