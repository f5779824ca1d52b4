// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { Website } from '../../shared/cloud/index.ts';
import { OwnerPreparation } from './owner-preparation.tsx';

/**
 * Vitest moves `vi.mock` calls above the imports, so whatever their factories use has to be
 * hoisted with them.
 */
const world = vi.hoisted(() => ({ data: {}, api: vi.fn(), refresh: vi.fn() }));
vi.mock('../cloud/index.ts', () => ({ api: world.api }));
// The real `useOperation` is kept, so the tests also cover how a rejected request turns into a
// shown failure.
vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual('../window/use-operation.ts')),
  useWorkspace: () => ({ orgId: 'o', data: world.data }),
  useWindowStore: () => ({ refresh: world.refresh }),
}));
// Tells React that updates are wrapped in `act`; without it, React warns.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The data has to be set before rendering, because the mocked hook reads it then. The caller
 * unmounts the returned root.
 */
async function shown(data: object, study_revision: string | null = 'r') {
  world.data = data;
  document.body.innerHTML = '<div id="root"></div>';
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const site = { id: 's', study_revision } as Website;
  await act(async () => root.render(<OwnerPreparation site={site} />));
  return root;
}
const prepared = { unclaimed: true, reviewed: false };

// An undefined label means that no button may be there at all.
test.each([
  ['support, before it was verified', 'support', prepared, 'Verify client preparation'],
  ['support, later', 'support', { ...prepared, reviewed: true }, 'Verify preparation again'],
  ['support, once the client has it', 'support', { ...prepared, unclaimed: false }, undefined],
  ['its owner', 'owner', prepared, undefined],
])('what %s can verify', async (_case, role, client_onboarding, button) => {
  const root = await shown({ role, client_onboarding });
  expect(document.querySelector('button')?.textContent).toBe(button);
  await act(() => root.unmount());
});

test('a studied website is verified, and a refusal is said', async () => {
  const data = { role: 'support', client_onboarding: prepared };
  // Without a study revision the button is shown but disabled.
  let root = await shown(data, null);
  expect(document.querySelector('button')?.disabled).toBe(true);
  await act(() => root.unmount());

  root = await shown(data);
  const press = () => act(async () => document.querySelector('button')?.click());
  // Rejects a single call. The second press reaches the plain mock and succeeds.
  world.api.mockRejectedValueOnce(new Error('Finish cloning the website.'));
  await press();
  expect(document.querySelector('[role=alert]')?.textContent).toBe('Finish cloning the website.');
  expect(world.refresh).not.toHaveBeenCalled();
  await press();
  const path = '/api/workspaces/o/owner-preparation';
  expect(world.api).toHaveBeenLastCalledWith(path, 'POST', { siteId: 's' });
  // Counts are not reset between tests; the cases above never press the button, so one call is
  // exact.
  expect(world.refresh).toHaveBeenCalledOnce();
  await act(() => root.unmount());
});
