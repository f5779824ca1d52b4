/*
 * Draws a menu template as a question in the page and carries out the row that comes back. An
 * application menu is not drawn: its template goes to `setMenuBar`, which keeps its rows for their
 * keys.
 */
import type { MenuItemConstructorOptions } from 'electron';
import { BrowserWindowStandIn } from './browser-window.ts';
import { setMenuBar } from './menu-bar.ts';

const EDIT_ROLES = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select All',
} as const;

type EditRole = keyof typeof EDIT_ROLES;
const isEditRole = (role: string | undefined): role is EditRole =>
  role !== undefined && role in EDIT_ROLES;

/** A menu at the pointer. The window has no menu bar: the browser's own keys do what most of its rows would. */
export const Menu = {
  buildFromTemplate: (template: MenuItemConstructorOptions[]) => ({
    template,
    popup: () => void popup(template),
  }),
  setApplicationMenu: ({ template }: { template: MenuItemConstructorOptions[] }) =>
    setMenuBar(template),
};

async function popup(template: MenuItemConstructorOptions[]) {
  const window = BrowserWindowStandIn.getFocusedWindow() ?? BrowserWindowStandIn.getAllWindows()[0];
  if (!window) return;
  const { webContents } = window;
  const items = template.map((item) =>
    item.type === 'separator'
      ? ('separator' as const)
      : { label: labelOf(item), enabled: item.enabled !== false },
  );
  // Separators stay in `items`, so the answer's index fits `template` as it is: in copy,
  // separator, paste, the last row is 2.
  const { index } = await webContents.ask({ kind: 'menu', ...webContents.pointer, items });
  const chosen = index === undefined ? undefined : template[index];
  // An editing role wins over a row's own `click`. A dismissed menu has no index, so nothing runs.
  if (isEditRole(chosen?.role)) webContents[chosen.role]();
  else chosen?.click?.({} as never, undefined, {} as never);
}

const labelOf = ({ label, role }: MenuItemConstructorOptions) =>
  label ?? (isEditRole(role) ? EDIT_ROLES[role] : (role ?? ''));
