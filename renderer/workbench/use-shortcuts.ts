import { useEffect, useEffectEvent } from 'react';
import { activeIn } from './layout/index.ts';
import { focusNextArea } from './next-area.ts';
import type { WorkbenchStore } from './workbench-store.ts';

const OPEN_LAYER =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"][data-state]):not([data-state="closed"])';
const TERMINAL = '.xterm';

/** The keys of the workbench, wherever the focus is; an open dialog, list or menu has them to itself. */
export function useShortcuts(workbench: WorkbenchStore, isChatPage: boolean) {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (document.querySelector(OPEN_LAYER)) return;
    const action = actionOf(event, workbench, isChatPage);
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

function actionOf(
  event: KeyboardEvent,
  workbench: WorkbenchStore,
  isChatPage: boolean,
): (() => void) | undefined {
  const { metaKey, ctrlKey, shiftKey, target } = event;
  const key = latinKey(event);
  const inTerminal = target instanceof Element && target.closest(TERMINAL) !== null;
  if (key === 'k' && (metaKey || (ctrlKey && !inTerminal))) return workbench.openMenu;
  // With Shift most keyboards send the other sign of the key.
  if (metaKey && (key === '\\' || key === '|'))
    return () => workbench.panes.onSplit(shiftKey ? 'vertical' : 'horizontal');
  if (key === 'f6') return () => focusNextArea(shiftKey ? -1 : 1);
  if (!isChatPage) return undefined;
  if (metaKey && key === 'w') {
    const { tab } = activeIn(workbench.getState().layout);
    return () => tab && workbench.closing.request(tab);
  }
  if (ctrlKey && key === 'tab') return () => workbench.selectNextTab(shiftKey ? -1 : 1);
}

/** With a Ukrainian keyboard the K key says "л": there the key's place tells which one it is. */
function latinKey({ key, code }: KeyboardEvent): string {
  if (key.length > 1 || key <= '~') return key.toLowerCase();
  return code === 'Backslash' ? '\\' : code.replace('Key', '').toLowerCase();
}
