// Boxes and menus for the person, drawn above everything in the page. Runs in the isolated world by its
// source, so that it uses nothing but its argument and the browser's globals.

interface BoxQuestion {
  kind: 'box';
  message: string;
  detail: string;
  buttons: string[];
  /**
   * Index of the button that has the focus at first, or that Enter chooses from the text field.
   */
  defaultId: number;
  /** Asks for a text as well, with this one to start from. */
  text?: string;
}

interface MenuQuestion {
  kind: 'menu';
  x: number;
  y: number;
  /**
   * Separators count in the index of the answer.
   */
  items: (MenuRow | 'separator')[];
}

export type Question = BoxQuestion | MenuQuestion;

interface MenuRow {
  label: string;
  enabled: boolean;
}

/** What the person chose, by its index. */
export interface Choice {
  /** Nothing when the person dismissed the question. */
  index?: number;
  /**
   * What the field held when a box was answered, even by dismissal; empty for a box without a
   * field, and absent for menus.
   */
  text?: string;
}

/**
 * `id` is the number the question was asked with, by which the asker can match the two.
 */
export type Answer = { kind: 'choice'; id: number; choice: Choice };

/** Only the person's own clicks and keys answer a question; the page can't. */
export function askPerson(post: (message: Answer) => void) {
  // Returns at once; the answer arrives later through `post`.
  return (id: number, question: Question) => {
    const host = document.createElement('div');
    // The page must not take this for clicks beside its own menus and boxes.
    for (const name of ['pointerdown', 'mousedown', 'click', 'focusin', 'focusout', 'keydown'])
      host.addEventListener(name, (event) => event.stopPropagation());
    const root = host.attachShadow({ mode: 'open' });
    const style = new CSSStyleSheet();
    style.replaceSync(`
      dialog, .menu { box-sizing: border-box; border: 1px solid #555; border-radius: 8px;
        background: #2b2b2b; color: #eee; font: 13px/1.45 system-ui, sans-serif;
        box-shadow: 0 8px 30px #0009 }
      dialog { padding: 20px; width: 420px; overflow-wrap: break-word }
      dialog::backdrop { background: #0006 }
      p { margin: 0 0 8px } .message { font-weight: 600 } .detail { white-space: pre-wrap }
      input { box-sizing: border-box; width: 100%; padding: 6px; font: inherit }
      .buttons { display: flex; justify-content: end; gap: 8px; margin-top: 16px }
      button { font: inherit; color: inherit; background: #444; border: 1px solid #666;
        border-radius: 5px; padding: 4px 14px; white-space: nowrap }
      button:focus-visible { outline: 2px solid #6aa5ff }
      .menu { inset: auto; margin: 0; padding: 4px; width: 180px }
      .menu button { display: block; width: 100%; text-align: start; background: none; border: 0 }
      .menu button:hover { background: #3b6fc4 }
      .menu button:disabled { color: #888; background: none }
      hr { border: 0; border-top: 1px solid #555; margin: 4px 0 }`);
    root.adoptedStyleSheets = [style];
    // Must come before the box or menu is shown, as neither `showModal` nor `showPopover` works on
    // an element outside the document.
    document.documentElement.append(host);

    // Marks the question as answered and, through its signal, takes the menu's listeners off the
    // window.
    const shown = new AbortController();
    const answer = (choice: Choice) => {
      // Only the first answer counts, however many events follow it.
      if (shown.signal.aborted) return;
      shown.abort();
      host.remove();
      post({ kind: 'choice', id, choice });
    };
    if (question.kind === 'box') showBox(question);
    else showMenu(question);

    function button(label: string, choose: () => void) {
      const element = document.createElement('button');
      element.textContent = label;
      element.addEventListener('click', (event) => {
        // Clicks that a script makes are not trusted; Enter or Space on a focused button gives a
        // trusted one.
        if (event.isTrusted) choose();
      });
      return element;
    }

    function showBox({ message, detail, buttons, defaultId, text }: BoxQuestion) {
      const box = document.createElement('dialog');
      const input = document.createElement('input');
      const choose = (index?: number) => {
        box.close();
        answer({ index, text: input.value });
      };
      const row = document.createElement('div');
      row.className = 'buttons';
      row.append(...buttons.map((label, index) => button(label, () => choose(index))));
      for (const [name, content] of Object.entries({ message, detail })) {
        const paragraph = document.createElement('p');
        paragraph.className = name;
        paragraph.textContent = content;
        // An empty message or detail gets no paragraph, which would leave a gap.
        if (content) box.append(paragraph);
      }
      if (text !== undefined) {
        input.value = text;
        input.addEventListener('keydown', (event) => {
          if (event.isTrusted && event.key === 'Enter') choose(defaultId);
        });
        box.append(input);
      }
      box.append(row);
      // Escape closes a modal dialog through this event. The choice then has no index, and the
      // asker decides what that means.
      box.addEventListener('cancel', () => choose());
      root.append(box);
      box.showModal();
      // Comes after `showModal`, which places the focus itself and would override an earlier one.
      const first = text === undefined ? row.children[defaultId] : input;
      if (first instanceof HTMLElement) first.focus();
    }

    /** Takes neither focus nor selection from the page, since its rows are to work on them. */
    function showMenu({ x, y, items }: MenuQuestion) {
      const menu = document.createElement('div');
      menu.className = 'menu';
      // An 'auto' popover would be closed by the browser on a click beside it, without any answer;
      // here `dismiss` does it and answers.
      menu.popover = 'manual';
      menu.append(
        ...items.map((item, index) => {
          if (item === 'separator') return document.createElement('hr');
          const row = button(item.label, () => answer({ index }));
          // A disabled button gets no click, so such a row neither answers nor closes the menu.
          row.disabled = !item.enabled;
          return row;
        }),
      );
      // Pressing the mouse would otherwise move the focus and clear the selection before the row's
      // command runs.
      menu.addEventListener('mousedown', (event) => event.preventDefault());
      root.append(menu);
      menu.showPopover();
      // Measured only now, since a hidden popover has no size. At x = 950 in a window 1000 wide, a
      // menu of 180 moves to 820; one larger than the window starts at 0, so that its first rows
      // are seen.
      const { width, height } = menu.getBoundingClientRect();
      menu.style.left = `${Math.max(0, Math.min(x, innerWidth - width))}px`;
      menu.style.top = `${Math.max(0, Math.min(y, innerHeight - height))}px`;

      // Capturing on the window sees events before the host can stop them, so those from the menu
      // itself must be let through here. A key that closes the menu does nothing else by default,
      // such as typing into the page.
      const dismiss = (event: Event) => {
        if (event.composedPath().includes(host)) return;
        if (event.type === 'keydown') event.preventDefault();
        answer({});
      };
      for (const name of ['pointerdown', 'keydown', 'wheel', 'blur', 'resize'])
        window.addEventListener(name, dismiss, { capture: true, signal: shown.signal });
    }
  };
}
