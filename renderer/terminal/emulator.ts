import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import type { TerminalSize } from '../../shared/bridge/index.ts';
import { offerFocus } from '../window/index.ts';
import { createOutputQueue } from './output-queue.ts';

/** What draws a terminal and takes the keys that are pressed in it. */
export interface Emulator {
  size(): TerminalSize;
  /** Whether the person can see it. */
  isVisible(): boolean;
  /** Takes the size of its area. */
  fit(): void;
  /** Leads the person here, unless they write elsewhere. */
  focus(): void;
  /** `written` is called once the text is drawn and everything before it. */
  write(text: string, written?: () => void): void;
  clear(): void;
  enableInput(enabled: boolean): void;
  onInput(listener: (text: string) => void): void;
  close(): void;
}

export function openEmulator(area: HTMLElement): Emulator {
  const { backgroundColor, color } = getComputedStyle(area);
  const terminal = new Terminal({
    fontFamily: 'ui-monospace, SFMono-Regular, Menlo, monospace',
    fontSize: 12,
    scrollback: 3000,
    cursorBlink: true,
    disableStdin: true,
    minimumContrastRatio: 4.5,
    screenReaderMode: true,
    theme: { background: backgroundColor, foreground: color, cursor: color },
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  terminal.open(area);
  // It takes the Tab key for itself.
  terminal.textarea?.setAttribute('aria-keyshortcuts', 'F6');
  takeInsertedText(terminal);
  pasteAsText(terminal, area);

  const output = createOutputQueue((text, drawn) => terminal.write(text, drawn));

  return {
    size: () => ({ cols: within(terminal.cols, 500), rows: within(terminal.rows, 300) }),
    isVisible: () =>
      area.clientWidth > 0 &&
      area.clientHeight > 0 &&
      area.checkVisibility({ visibilityProperty: true }),
    fit: () => fitting.fit(),
    focus: () => offerFocus(terminal),
    write: output.write,
    clear() {
      output.clear();
      terminal.reset();
    },
    enableInput(enabled) {
      terminal.options.disableStdin = !enabled;
    },
    onInput: (listener) => void terminal.onData(listener),
    close() {
      output.clear();
      terminal.dispose();
    },
  };
}

const within = (length: number, most: number) => Math.min(Math.max(length, 2), most);

/** While it speaks to screen readers, it takes only what keys write. Dictation and emoji pickers press none. */
function takeInsertedText(terminal: Terminal) {
  const { textarea } = terminal;
  let isPressed = false;
  const follow = ({ type }: Event) => {
    isPressed = type === 'keydown';
  };
  // A key that led here or elsewhere is let go in another place than it was pressed.
  for (const name of ['keydown', 'keyup', 'focus'])
    textarea?.addEventListener(name, follow, { capture: true });
  textarea?.addEventListener('input', (event) => {
    const { data, inputType } = event as InputEvent;
    if (data && inputType === 'insertText' && !isPressed) terminal.input(data);
  });
}

/**
 * A command that somebody else has written may hold signs that nobody sees, and by which a shell takes the paste for ended and
 * runs the rest at once.
 */
function pasteAsText(terminal: Terminal, area: HTMLElement) {
  const paste = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    const text = event.clipboardData?.getData('text/plain') ?? '';
    terminal.paste(text.replace(/[^\P{Cc}\t\n\r]/gu, ''));
  };
  area.addEventListener('paste', paste, { capture: true });
}
