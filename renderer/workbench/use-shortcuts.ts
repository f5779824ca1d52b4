import { useEffect, useEffectEvent } from 'react';
import type { Axis } from './layout/index.ts';
import { focusNextArea } from './next-area.ts';

type Shortcuts = {
  isChatPage: boolean;
  openCommandMenu: () => void;
  split: (axis: Axis) => void;
  closeActiveTab: () => void;
  /** By 1 or -1, around the ends. */
  selectNextTab: (step: number) => void;
};

const OPEN_DIALOG = ':is([role="dialog"], [role="alertdialog"]):not([data-state="closed"])';
const TERMINAL = '.xterm';

/** The keys of the workbench, wherever the focus is; an open dialog has them to itself. */
export function useShortcuts(shortcuts: Shortcuts) {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (document.querySelector(OPEN_DIALOG)) return;
    const action = actionOf(event, shortcuts);
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    // On the way down: a terminal keeps to itself what it has heard.
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, []);
}

function actionOf(event: KeyboardEvent, shortcuts: Shortcuts): (() => void) | undefined {
  const { metaKey, ctrlKey, shiftKey, target } = event;
  const key = latinKey(event);
  const inTerminal = target instanceof Element && target.closest(TERMINAL) !== null;
  if (key === 'k' && (metaKey || (ctrlKey && !inTerminal))) return shortcuts.openCommandMenu;
  // With Shift most keyboards send the other sign of the key.
  if (metaKey && (key === '\\' || key === '|'))
    return () => shortcuts.split(shiftKey ? 'vertical' : 'horizontal');
  if (key === 'f6') return () => focusNextArea(shiftKey ? -1 : 1);
  if (!shortcuts.isChatPage) return undefined;
  if (metaKey && key === 'w') return shortcuts.closeActiveTab;
  if (ctrlKey && key === 'tab') return () => shortcuts.selectNextTab(shiftKey ? -1 : 1);
}

/** With a Ukrainian keyboard the K key says "л": there the key's place tells which one it is. */
function latinKey({ key, code }: KeyboardEvent): string {
  if (key.length > 1 || key <= '~') return key.toLowerCase();
  return code === 'Backslash' ? '\\' : code.replace('Key', '').toLowerCase();
}
