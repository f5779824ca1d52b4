// @vitest-environment jsdom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { loadTexts } from '../../shared/texts/index.ts';
import { applyLanguage } from '../language/index.ts';
import { Modal } from './dialog.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

// The test switches the language without waiting, so the texts have to be there beforehand.
beforeAll(() => loadTexts('uk'));
afterEach(() => act(() => applyLanguage(null)));

function Screen() {
  const [open, setOpen] = useState(false);
  // Begins as true, so the first Escape meets a busy dialog; "Finish" then lets the second one
  // close it.
  const [busy, setBusy] = useState(true);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      {open && (
        <Modal title="Rename" busy={busy} onClose={() => setOpen(false)}>
          <button type="button" id="finish" onClick={() => setBusy(false)}>
            Finish
          </button>
        </Modal>
      )}
    </>
  );
}

test('a dialog follows the language, stays while busy and gives the focus back', async () => {
  document.body.innerHTML = '<div id="root"></div>';
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(() => root.render(<Screen />));
  const opener = document.querySelector('button') as HTMLElement;
  // `click()` from a script moves no focus, so the opener gets it by hand. Otherwise the dialog
  // would have nothing to give it back to.
  opener.focus();
  await act(() => opener.click());

  const dialog = () => document.querySelector('[role=dialog]');
  // Looks the button up at each call, so it reads the name after the language has changed under
  // the open dialog.
  const closeName = () =>
    dialog()?.querySelector('[data-slot=dialog-close]')?.getAttribute('aria-label');
  expect(closeName()).toBe('Close');
  act(() => applyLanguage('someone', 'uk'));
  expect(closeName()).toBe('Закрити');

  const pressEscape = () =>
    act(async () => {
      // Sent to the document, where Radix listens for Escape. The timer after it lets work that
      // was put off finish within `act`.
      document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
      await new Promise((resolve) => setTimeout(resolve));
    });
  await pressEscape();
  expect(dialog()).not.toBeNull();
  act(() => document.getElementById('finish')?.click());
  await pressEscape();
  expect(dialog()).toBeNull();
  // The focus comes back only a little after the dialog has gone, hence the wait.
  await vi.waitFor(() => expect(document.activeElement).toBe(opener));
  act(() => root.unmount());
});
