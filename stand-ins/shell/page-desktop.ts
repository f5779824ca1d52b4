// What a desktop window has and a page has not: it knows where it stands, and does without the browser's
// own keys, menu and further windows. Runs in the isolated world by its source, so that it uses nothing but
// its argument and the browser's globals.

export interface PageWindowState {
  focused: boolean;
  /** Where the window and the pointer stand on the screen; a moving pointer says nothing of the window. */
  position?: [x: number, y: number];
  cursor?: { x: number; y: number };
}

export interface PointerMenu {
  x: number;
  y: number;
  isEditable: boolean;
  selectionText: string;
  linkURL: string;
  editFlags: Record<'canUndo' | 'canRedo' | 'canCut' | 'canCopy' | 'canPaste', boolean>;
}

export type DesktopMessage =
  | { kind: 'window'; state: PageWindowState }
  | { kind: 'title'; title: string }
  | { kind: 'open-window'; address: string }
  | { kind: 'quit' }
  | { kind: 'size-key'; key: string }
  | { kind: 'pointer-menu'; menu: PointerMenu };

export function runDesktop(post: (message: DesktopMessage) => void) {
  reportWindow();
  reportTitle();
  refuseBrowserKeys();
  refuseLinkWindows();
  replacePointerMenu();

  function reportWindow() {
    const report = (cursor?: MouseEvent, position = true) =>
      post({
        kind: 'window',
        state: {
          focused: document.hasFocus(),
          position: position ? [window.screenX, window.screenY] : undefined,
          cursor: cursor && { x: cursor.screenX, y: cursor.screenY },
        },
      });
    const pointer = (moves: boolean) => (event: MouseEvent) => {
      if (event.isTrusted) report(event, !moves);
    };
    window.addEventListener('pointerdown', pointer(false), true);
    window.addEventListener('pointermove', pointer(true), true);
    for (const name of ['focus', 'blur', 'resize']) window.addEventListener(name, () => report());
    document.addEventListener('visibilitychange', () => report());
    // Makes the browser ask before it closes the window; the main process answers.
    window.addEventListener('beforeunload', (event) => event.preventDefault());
    report();
  }

  function reportTitle() {
    let reported = '';
    const report = () => {
      if (document.title === reported) return;
      reported = document.title;
      post({ kind: 'title', title: reported });
    };
    document.addEventListener('DOMContentLoaded', () => {
      report();
      const changes = { childList: true, subtree: true, characterData: true };
      new MutationObserver(report).observe(document.head, changes);
    });
  }

  /** Those that open windows, pages or bars of the browser. The page comes first and may use them itself. */
  function refuseBrowserKeys() {
    const refused = /^(F1|F3|F7|F12|Ctrl\+[dfghjnopstu]|Ctrl\+Shift\+([abcdgjmnot]|delete))$/;
    window.addEventListener('keydown', (event) => {
      const { key, shiftKey } = event;
      const control = event.ctrlKey || event.metaKey;
      const name = control ? `Ctrl+${shiftKey ? 'Shift+' : ''}${key.toLowerCase()}` : key;
      if (refused.test(name)) event.preventDefault();
      if (control && !event.defaultPrevented && /^[-+=0]$/.test(key))
        post({ kind: 'size-key', key: key === '+' ? 'Plus' : key });
      // The key of the application menu's last row.
      if (event.metaKey && name === 'Ctrl+q') post({ kind: 'quit' });
    });
  }

  /** Clicks by which a browser would open a link in a window of its own. */
  function refuseLinkWindows() {
    const refuse = (event: MouseEvent) => {
      const target = event.composedPath()[0];
      const link = target instanceof Element ? target.closest('a') : null;
      const opens = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
      if (!link?.href || !opens || !event.isTrusted || event.defaultPrevented) return;
      event.preventDefault();
      post({ kind: 'open-window', address: link.href });
    };
    window.addEventListener('click', refuse);
    window.addEventListener('auxclick', refuse);
  }

  function replacePointerMenu() {
    window.addEventListener('contextmenu', (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      const target = event.composedPath()[0];
      const field =
        target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
          ? target
          : undefined;
      const isEditable = field
        ? !field.readOnly && !field.disabled && field.selectionStart !== null
        : target instanceof HTMLElement && target.isContentEditable;
      const selectionText = field
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(getSelection());
      const can = (command: string) => document.queryCommandEnabled(command);
      const link = target instanceof Element ? target.closest('a') : null;
      post({
        kind: 'pointer-menu',
        menu: {
          x: event.clientX,
          y: event.clientY,
          isEditable,
          selectionText,
          linkURL: link?.href ?? '',
          editFlags: {
            canUndo: can('undo'),
            canRedo: can('redo'),
            canCut: isEditable && selectionText !== '',
            canCopy: selectionText !== '',
            canPaste: isEditable,
          },
        },
      });
    });
  }
}
