/**
 * For each window, Chromium would load pages of its own for an address field that nobody sees, and have a process in
 * store. To be switched off where a browser shows our pages only.
 */
export const UNSEEN_FEATURES = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'SpareRendererForSitePerProcess',
] as const;
