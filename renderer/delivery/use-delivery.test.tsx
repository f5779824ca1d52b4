// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useDelivery } from './use-delivery.ts';

const read = vi.hoisted(() => ({ value: undefined as object | undefined, error: '' }));
const delivery = { mode: 'production', stagingSiteId: null, instructions: '' };
const draft = vi.hoisted(() => ({ fields: {}, edit: vi.fn(), discard: vi.fn() }));
const control = vi.hoisted(() => ({ state: 'active', isPending: false }));
vi.mock('../cloud/index.ts', () => ({
  asActionsChange: {},
  tellChanged: () => {},
  useRemote: () => ({ value: read.value, error: read.error || undefined, reload: async () => {} }),
}));
vi.mock('../window/index.ts', () => ({
  useDraft: () => draft,
  useWorkspace: () => ({ orgId: 'o', data: { role: 'owner' } }),
}));
vi.mock('./use-delivery-setup.ts', () => ({
  useDeliverySetup: () => ({
    view: {},
    setup: { state: control.state, owned: true, target: delivery },
    isPending: control.isPending,
  }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let latest: ReturnType<typeof useDelivery> | undefined;
function Reader() {
  latest = useDelivery('s');
  return null;
}

const settings = { settings: [{ site_id: 's', delivery, delivery_revision: 1, revision: 1 }] };
test.each([
  ['nobody knows yet', undefined, '', false],
  ['nobody knows yet, as the service is silent', undefined, 'No answer.', false],
  ['works', settings, '', true],
  ['works, though the service was silent just now', settings, 'No answer.', true],
])('the route of a website %s', async (_case, value, error, isKnown) => {
  Object.assign(read, { value, error });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  expect(latest).toMatchObject({ isKnown, isReady: isKnown });
  await act(() => root.unmount());
});

test.each([
  { state: 'active', discards: 1 },
  // Whoever has canceled it may want to begin anew with what they typed.
  { state: 'canceled', discards: 0 },
])('what was typed for a change of route that is $state by now', async ({ state, discards }) => {
  draft.fields = { target: { ...delivery, instructions: 'Ask Ann first.' }, revision: 1 };
  const root = createRoot(document.createElement('div'));
  for (const now of [
    { state: 'preparing', isPending: true },
    { state, isPending: false },
  ]) {
    Object.assign(control, now);
    await act(async () => root.render(<Reader />));
  }
  expect(draft.discard).toHaveBeenCalledTimes(discards);
  draft.discard.mockClear();
  await act(() => root.unmount());
});
