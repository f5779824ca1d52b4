import { surfaceId } from './tab-label.ts';

/** Leads to the text field of what the tab shows, so that a person can write at once; else to the whole of it. */
export function focusSurface(tabId: string) {
  const surface = document.getElementById(surfaceId(tabId));
  const field = surface?.querySelector<HTMLElement>('textarea:enabled');
  (field?.checkVisibility() ? field : surface)?.focus();
}
