import { type Locale, translate } from '../../../shared/texts/index.ts';

const ROLES = [
  ...['about', 'services', 'hide', 'hideOthers', 'unhide', 'quit'],
  ...['editMenu', 'undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'],
  ...['viewMenu', 'zoomIn', 'zoomOut', 'resetZoom'],
  ...['windowMenu', 'minimize', 'zoom', 'front'],
] as const;

/** What the rows of the app's menus are called, by what they do. */
export const menuNames = (locale: Locale): Readonly<Record<string, string>> =>
  Object.fromEntries(ROLES.map((role) => [role, translate(locale, `native.menu_${role}`)]));
