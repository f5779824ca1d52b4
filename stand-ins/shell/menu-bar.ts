import type { MenuItemConstructorOptions } from 'electron';

/** What changes the size of everything in the window: by which key, and by how many levels; none leads back. */
const SIZES: Partial<Record<string, { key: string; levels: number }>> = {
  zoomIn: { key: 'Plus', levels: 0.5 },
  zoomOut: { key: '-', levels: -0.5 },
  resetZoom: { key: '0', levels: 0 },
};

let rows: readonly MenuItemConstructorOptions[] = [];

/** It is never shown, but its keys work. */
export function setMenuBar(menus: readonly MenuItemConstructorOptions[]) {
  rows = menus.flatMap(({ submenu }) => (Array.isArray(submenu) ? submenu : []));
}

/** The window's size after a key that was pressed with Ctrl or Command. */
export function sizeAfter(key: string, level: number): number {
  for (const { role = '', accelerator } of rows) {
    const size = SIZES[role];
    const own = accelerator ? accelerator.slice(accelerator.indexOf('+') + 1) : size?.key;
    if (size && own === key) return size.levels && level + size.levels;
  }
  return level;
}
