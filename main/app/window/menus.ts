import { Menu, type MenuItemConstructorOptions, type WebContents } from 'electron';

type Row = MenuItemConstructorOptions;

const LINE: Row = { type: 'separator' };
const EDIT: Row[] = [
  { role: 'undo' },
  { role: 'redo' },
  LINE,
  { role: 'cut' },
  { role: 'copy' },
  { role: 'paste' },
  { role: 'selectAll' },
];

/** The size of everything in the window. On most keyboards the plus sign takes the Shift key, which nobody presses for this. */
const SIZE: Row[] = [
  { role: 'zoomIn' },
  { role: 'zoomIn', accelerator: 'CommandOrControl+=', visible: false },
  { role: 'zoomOut' },
  { role: 'resetZoom' },
];

const APP: Row[] = [
  { role: 'about' },
  LINE,
  { role: 'services' },
  LINE,
  { role: 'hide' },
  { role: 'hideOthers' },
  { role: 'unhide' },
  LINE,
  { role: 'quit' },
];

const WINDOW: Row[] = [{ role: 'minimize' }, { role: 'zoom' }, LINE, { role: 'front' }];

export type Menus = ReturnType<typeof createMenus>;

/** The application's menus and the one at the pointer. The page can be reloaded and inspected in unpackaged builds only. */
export function createMenus({
  applicationMenu,
  packaged,
}: {
  applicationMenu: boolean;
  packaged: boolean;
}) {
  const development: Row[] = [LINE, { role: 'reload' }, { role: 'toggleDevTools' }];
  const edit: Row = { role: 'editMenu', submenu: EDIT };
  const view: Row = { role: 'viewMenu', submenu: packaged ? SIZE : [...SIZE, ...development] };
  // Outside macOS the window's own menu would close the whole app with Ctrl+W, by which people mean a tab.
  const bar: Row[] = applicationMenu
    ? [{ role: 'appMenu', submenu: APP }, edit, view, { role: 'windowMenu', submenu: WINDOW }]
    : [edit, view];

  let names: Readonly<Record<string, string>> = {};
  const named = (rows: Row[]): Row[] =>
    rows.map(({ submenu, ...row }) => ({
      ...row,
      ...(row.role && names[row.role] && { label: names[row.role] }),
      ...(Array.isArray(submenu) && { submenu: named(submenu) }),
    }));

  return {
    /** Shows the application's menus with these names, by role. What has none is named by the shell, in English. */
    show(next = names) {
      names = next;
      Menu.setApplicationMenu(Menu.buildFromTemplate(named(bar)));
    },

    /** Undo, cut, copy, paste and select all at the pointer, where they can do something. */
    addAtPointer(contents: WebContents) {
      contents.on('context-menu', (_event, { isEditable, editFlags, selectionText }) => {
        if (!isEditable && !selectionText.trim()) return;
        const rows: Row[] = isEditable
          ? [
              { role: 'undo', enabled: editFlags.canUndo },
              LINE,
              { role: 'cut', enabled: editFlags.canCut },
              { role: 'copy', enabled: editFlags.canCopy },
              { role: 'paste', enabled: editFlags.canPaste },
              { role: 'selectAll' },
            ]
          : [{ role: 'copy' }, { role: 'selectAll' }];
        Menu.buildFromTemplate(named(rows)).popup();
      });
    },
  };
}
