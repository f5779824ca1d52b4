// What a desktop window has and a page has not: it knows where it stands, leaves the browser's own keys
// and menu alone, and can ask the person something. Runs in the isolated world by its source, so that it
// uses nothing but its argument and the browser's globals.

/** A box or a menu for the person; answered by the index of what was chosen. */
export type Question =
  | {
      kind: 'box';
      message: string;
      detail: string;
      buttons: string[];
      defaultId: number;
      cancelId: number;
      /** Asks for a text as well, with this one to start from. */
      text?: string;
    }
  | { kind: 'menu'; x: number; y: number; items: (MenuRow | 'separator')[] };

export interface MenuRow {
  label: string;
  enabled: boolean;
}

export interface Choice {
  /** Nothing when the person dismissed the question. */
  index?: number;
  text?: string;
}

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
  | { kind: 'pointer-menu'; menu: PointerMenu }
  | { kind: 'choice'; id: number; choice: Choice };

export function runDesktop(post: (message: DesktopMessage) => void) {
  reportWindow();
  refuseBrowserKeys();
  replacePointerMenu();
  return ask;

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

  /** Those that open windows, pages or bars of the browser. The page comes first and may use them itself. */
  function refuseBrowserKeys() {
    const refused = /^(F1|F3|F7|F12|Ctrl\+[dfghjnopstu]|Ctrl\+Shift\+([abcdgjmnot]|delete))$/;
    window.addEventListener('keydown', (event) => {
      const { key, shiftKey } = event;
      const control = event.ctrlKey || event.metaKey;
      const name = control ? `Ctrl+${shiftKey ? 'Shift+' : ''}${key.toLowerCase()}` : key;
      if (refused.test(name)) event.preventDefault();
    });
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

  /** Shows a question above everything in the page; only the person's own clicks and keys answer it. */
  function ask(id: number, question: Question) {
    const host = document.createElement('div');
    // The page must not take this for clicks beside its own menus and boxes.
    for (const name of ['pointerdown', 'mousedown', 'click', 'focusin', 'focusout', 'keydown'])
      host.addEventListener(name, (event) => event.stopPropagation());
    const root = host.attachShadow({ mode: 'open' });
    const style = new CSSStyleSheet();
    style.replaceSync(`
      dialog { box-sizing: border-box; border: 1px solid #555; border-radius: 8px; padding: 20px;
        background: #2b2b2b; color: #eee; font: 13px/1.45 system-ui, sans-serif; width: 380px;
        box-shadow: 0 8px 30px #0009; overflow-wrap: break-word }
      dialog::backdrop { background: #0006 }
      p { margin: 0 0 8px } .message { font-weight: 600 } .detail { white-space: pre-wrap }
      input { box-sizing: border-box; width: 100%; padding: 6px; font: inherit }
      .buttons { display: flex; justify-content: end; gap: 8px; margin-top: 16px }
      button { font: inherit; color: inherit; background: #444; border: 1px solid #666;
        border-radius: 5px; padding: 4px 14px }
      button:focus-visible { outline: 2px solid #6aa5ff }
      .menu { margin: 0; padding: 4px; width: 180px; border-radius: 6px }
      .menu::backdrop { background: none }
      .menu button { display: block; width: 100%; text-align: start; background: none; border: 0 }
      .menu button:is(:hover, :focus-visible) { background: #3b6fc4; outline: 0 }
      .menu button:disabled { color: #888; background: none }
      hr { border: 0; border-top: 1px solid #555; margin: 4px 0 }`);
    root.adoptedStyleSheets = [style];

    const box = document.createElement('dialog');
    const input = document.createElement('input');
    const choose = (index?: number) => {
      if (!host.isConnected) return;
      // Closed first: the focus goes back to where it was, which is where an edit command works.
      box.close();
      host.remove();
      post({ kind: 'choice', id, choice: { index, text: input.value } });
    };
    const button = (label: string, index: number) => {
      const element = document.createElement('button');
      element.textContent = label;
      element.addEventListener('click', (event) => {
        if (event.isTrusted) choose(index);
      });
      return element;
    };
    const paragraph = (text: string, name: string) => {
      const element = document.createElement('p');
      element.textContent = text;
      element.className = name;
      return element;
    };
    box.addEventListener('cancel', () => choose());

    if (question.kind === 'box') {
      const buttons = question.buttons.map(button);
      const row = document.createElement('div');
      row.className = 'buttons';
      row.append(...buttons);
      box.append(paragraph(question.message, 'message'));
      if (question.detail) box.append(paragraph(question.detail, 'detail'));
      if (question.text !== undefined) {
        input.value = question.text;
        input.addEventListener('keydown', (event) => {
          if (event.isTrusted && event.key === 'Enter') choose(question.defaultId);
        });
        box.append(input);
      }
      box.append(row);
      (question.text === undefined ? buttons[question.defaultId] : input)?.setAttribute(
        'autofocus',
        '',
      );
    } else {
      box.className = 'menu';
      box.append(
        ...question.items.map((item, index) => {
          if (item === 'separator') return document.createElement('hr');
          const element = button(item.label, index);
          element.disabled = !item.enabled;
          return element;
        }),
      );
      box.addEventListener('pointerdown', (event) => {
        if (event.target === box) choose();
      });
    }
    root.append(box);
    document.documentElement.append(host);
    box.showModal();
    if (question.kind === 'menu') {
      const { width, height } = box.getBoundingClientRect();
      box.style.left = `${Math.max(0, Math.min(question.x, innerWidth - width))}px`;
      box.style.top = `${Math.max(0, Math.min(question.y, innerHeight - height))}px`;
    }
  }
}
