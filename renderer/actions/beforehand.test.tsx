// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { Beforehand } from './beforehand.tsx';

// Tells React that updates are wrapped in act; without it React warns.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// Each website has its name as its ID, so the IDs asked for can be read in the text.
vi.mock('../window/index.ts', () => ({
  useWorkspace: () => ({
    orgId: 'o',
    data: { sites: ['Bakery', 'Shop', 'Blog'].map((name) => ({ id: name, name })) },
  }),
}));
// No value comes from the service, which leaves only the note about room to appear.
vi.mock('../cloud/index.ts', () => ({ asActionsChange: {}, useRemote: () => ({}) }));

test('whoever is about to approve Actions reads which websites would have no backup, until there is room', async () => {
  // Bakery has no room either but isn't asked about, and Shop is passed twice, so exactly one Shop
  // may be named.
  let full = ['Bakery', 'Shop'];
  const withoutBackupRoom = async (asked: string[]) => asked.filter((id) => full.includes(id));
  window.trellane = { withoutBackupRoom } as unknown as TrellaneBridge;
  const root = createRoot(document.body);
  await act(async () => root.render(<Beforehand siteIds={['Shop', 'Blog', 'Shop']} />));
  expect(document.body.textContent).toMatch(/without one: Shop\.$/);
  full = [];
  // Returning to the window must be enough to ask the disk again.
  await act(async () => window.dispatchEvent(new Event('focus')));
  expect(document.body.textContent).toBe('');
  await act(() => root.unmount());
});
