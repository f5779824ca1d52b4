// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { PreparedWorkspaceSupport } from './prepared-workspace-support.tsx';

/**
 * Vitest moves `vi.mock` above the imports, so the mock that its factory uses has to be made just
 * as early.
 */
const ask = vi.hoisted(() => vi.fn());
vi.mock('../cloud/index.ts', () => ({ ask }));
vi.mock('../running-work/index.tsx', () => ({ useRunningWork: () => ({}) }));
vi.mock('../window/contexts.tsx', () => ({ usePerson: () => ({ id: 'support' }) }));
// The real operation and draft hooks run here, as the test is about which draft the field shows
// after a correction.
vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual('../window/use-operation.ts')),
  ...(await vi.importActual('../window/use-draft.ts')),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a corrected address stands in its field, and a second press does not bring the former one back', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const state = { unclaimed: true, reviewed: false, invited: false, activity: [] };
  // Plays the part of the workspace being read again: `refresh` renders the same component with
  // the corrected address.
  async function show(ownerEmail: string) {
    const refresh = () => show('june@bakery.example');
    const props = { orgId: 'o', role: 'support' as const, refresh };
    root.render(<PreparedWorkspaceSupport {...props} state={{ ...state, ownerEmail }} />);
  }
  await act(() => show('jnue@bakery.example'));
  const field = () => document.querySelector('input') as HTMLInputElement;
  const press = () => act(async () => document.querySelector('form')?.requestSubmit());
  await act(async () => {
    // React notes a value that is set on the element itself and then sees no change in the event.
    // The prototype's setter goes past that.
    const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value') ?? {};
    set?.call(field(), 'June@bakery.example');
    field().dispatchEvent(new Event('input', { bubbles: true }));
  });
  await press();
  expect(ask).toHaveBeenCalledOnce();
  expect(field().value).toBe('june@bakery.example');
  // The field now equals the owner's address, so a second press has nothing to send.
  expect(document.querySelector<HTMLButtonElement>('form button')?.disabled).toBe(true);
  await act(() => root.unmount());
});
