import { screen } from 'electron';
import type { InterfaceLanguages } from './account/languages/index.ts';
import type { CloseQuestion } from './app/closing/index.ts';
import { createAppWindow, createMenus, createTabStripWindowDrag } from './app/window/index.ts';
import { createState } from './base/state.ts';
import type { Place } from './place.ts';
import type { DeveloperProfile } from './platform/index.ts';

export type Opening = ReturnType<typeof createOpening>;

/** The window and what it can't do without. Little is loaded for it, as the person waits. */
export function createOpening(place: Place) {
  const state = createState();
  /** What only the start can read from the disk. */
  const profile: { developer?: DeveloperProfile; languages?: InterfaceLanguages } = {};
  /** Nothing runs yet that closing the window would stop. */
  const closing: { ask?: CloseQuestion } = {};
  const tabStripWindowDrag = createTabStripWindowDrag(() => screen.getCursorScreenPoint());
  const { packaged, windowChrome } = place;
  const menus = createMenus({ applicationMenu: windowChrome.applicationMenu, packaged });
  const appWindow = createAppWindow({
    ...place,
    menus,
    chrome: windowChrome,
    state,
    developerProfile: () => profile.developer !== undefined,
    onBlur: (window) => tabStripWindowDrag(window, 'end'),
    onClose: (window, event) => closing.ask?.(window, event),
  });
  return { state, profile, closing, tabStripWindowDrag, menus, appWindow };
}
