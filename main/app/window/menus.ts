import { Menu, type MenuItemConstructorOptions, type WebContents } from 'electron';

const EDIT: MenuItemConstructorOptions[] = [
  { role: 'undo' },
  { role: 'redo' },
  { type: 'separator' },
  { role: 'cut' },
  { role: 'copy' },
  { role: 'paste' },
  { role: 'selectAll' },
];

/** The size of everything in the window. On most keyboards the plus sign takes the Shift key, which nobody presses for this. */
const SIZE: MenuItemConstructorOptions[] = [
  { role: 'zoomIn' },
  { role: 'zoomIn', accelerator: 'CommandOrControl+=', visible: false },
  { role: 'zoomOut' },
  { role: 'resetZoom' },
];

/** The application's menus; the page can be reloaded and inspected in unpackaged builds only. */
export function setApplicationMenu({
  applicationMenu,
  packaged,
}: {
  applicationMenu: boolean;
  packaged: boolean;
}) {
  const edit: MenuItemConstructorOptions = { role: 'editMenu', submenu: EDIT };
  const development: MenuItemConstructorOptions[] = [
    { type: 'separator' },
    { role: 'reload' },
    { role: 'toggleDevTools' },
  ];
  const view: MenuItemConstructorOptions = {
    role: 'viewMenu',
    submenu: packaged ? SIZE : [...SIZE, ...development],
  };
  // Outside macOS the window's own menu would close the whole app with Ctrl+W, by which people mean a tab.
  const template: MenuItemConstructorOptions[] = applicationMenu
    ? [{ role: 'appMenu' }, edit, view, { role: 'windowMenu' }]
    : [edit, view];
  Menu.setApplicationMenu(Menu.buildFromTemplate(template));
}

/** Undo, cut, copy, paste and select all at the pointer, where they can do something. */
export function addContextMenu(contents: WebContents) {
  contents.on('context-menu', (_event, { isEditable, editFlags, selectionText }) => {
    if (!isEditable && !selectionText.trim()) return;
    const template: MenuItemConstructorOptions[] = isEditable
      ? [
          { role: 'undo', enabled: editFlags.canUndo },
          { type: 'separator' },
          { role: 'cut', enabled: editFlags.canCut },
          { role: 'copy', enabled: editFlags.canCopy },
          { role: 'paste', enabled: editFlags.canPaste },
          { role: 'selectAll' },
        ]
      : [{ role: 'copy' }, { role: 'selectAll' }];
    Menu.buildFromTemplate(template).popup();
  });
}
