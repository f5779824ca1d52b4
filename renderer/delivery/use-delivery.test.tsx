// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useDelivery } from './use-delivery.ts';

/**
 * Vitest lifts vi.mock above the imports, so what its factories read has to be hoisted too. The
 * tests change this object in place, as the mocks hold on to it.
 */
const read = vi.hoisted(() => ({ value: undefined as object | undefined, error: '' }));
const delivery = { mode: 'production', stagingSiteId: null, instructions: '' };
const control = vi.hoisted(() => ({ state: 'active', isPending: false, target: {} }));
vi.mock('../cloud/index.ts', () => ({
  isOutdated: () => false,
  asActionsChange: {},
  tellChanged: () => {},
  useRemote: () => ({ value: read.value, error: read.error || undefined, reload: async () => {} }),
}));
vi.mock('../window/contexts.tsx', () => ({ usePerson: () => ({ id: 'ann' }) }));
// The real draft code is kept, so the tests cover how edits are stored and laid over newer
// settings.
vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual('../window/use-draft.ts')),
  useWorkspace: () => ({ orgId: 'o', data: { role: 'owner' } }),
}));
vi.mock('./use-delivery-setup.ts', () => ({
  // The view is always there, which leaves isKnown to depend on the settings alone.
  useDeliverySetup: () => ({
    view: {},
    setup: { state: control.state, owned: true, target: control.target },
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
  // With the target equal to the saved route and the state still 'active' from the start, only the
  // missing settings can keep isReady false.
  control.target = delivery;
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  expect(latest).toMatchObject({ isKnown, isReady: isKnown });
  await act(() => root.unmount());
});

test('a person’s edit lies over the settings of the moment, and brings back nothing that a colleague has replaced', async () => {
  Object.assign(read, { value: settings, error: '' });
  let root = createRoot(document.createElement('div'));
  const show = () => act(async () => root.render(<Reader />));
  // Plays a colleague's save: the settings get a new revision and the setup's target follows them,
  // so that isReady is held back by an edit and not by a differing target.
  const saves = (change: object, revision: number) => {
    const newer = { ...delivery, ...change };
    read.value = { settings: [{ site_id: 's', delivery: newer, delivery_revision: 1, revision }] };
    control.target = newer;
    return show();
  };
  const choose = (change: object) => act(async () => latest?.choose(change));
  await show();

  await choose({ mode: 'staging' });
  expect(latest).toMatchObject({ isEditing: true, isReady: false });
  // Going back to the saved mode ends the edit without a discard, because isEditing compares the
  // fields with the settings.
  await choose({ mode: 'production' });
  expect(latest).toMatchObject({ isEditing: false, isReady: true });

  await choose({ mode: 'staging' });
  // The edit has to outlive the component: a new root finds the staging mode again, now over the
  // colleague's instructions.
  await act(() => root.unmount());
  root = createRoot(document.createElement('div'));
  await saves({ instructions: 'Ask Ben.' }, 2);
  expect(latest).toMatchObject({
    picked: { mode: 'staging', instructions: 'Ask Ben.' },
    revision: 2,
    draft: { replaceNewer: undefined },
  });

  // Both have written instructions: Ann’s stay on the version that she has seen, until she decides.
  await choose({ instructions: 'Ask Ann.' });
  // This time both changed the same field, so nothing is merged: the draft stays on revision 2
  // although the settings are at 3, and replaceNewer offers the decision.
  await saves({ instructions: 'Ask Ben twice.' }, 3);
  expect(latest).toMatchObject({ picked: { instructions: 'Ask Ann.' }, revision: 2 });
  expect(latest?.draft.replaceNewer).toBeDefined();
  await act(async () => latest?.draft.discard());
  expect(latest).toMatchObject({ picked: { instructions: 'Ask Ben twice.' }, isReady: true });
  await act(() => root.unmount());
});

test.each([
  ['active', 'Ask Ann first.', false],
  // Whoever has canceled it may want to begin anew with what they typed.
  ['canceled', 'Ask Ann first.', true],
  // It was a colleague’s.
  ['active', 'Ask Ben first.', true],
])(
  'after a change of route that is %s with “%s”, typed words stay: %s',
  async (state, instructions, isEditing) => {
    Object.assign(read, { value: settings, error: '' });
    const root = createRoot(document.createElement('div'));
    // isPending is still false here, so the first render and the typing happen before any change
    // is seen under way.
    Object.assign(control, { state: 'preparing', target: { ...delivery, instructions } });
    await act(async () => root.render(<Reader />));
    await act(async () => latest?.choose({ instructions: 'Ask Ann first.' }));
    // The hook settles an edit only when isPending falls from true to false, so both renders are
    // needed.
    for (const now of [
      { state: 'preparing', isPending: true },
      { state, isPending: false },
    ]) {
      Object.assign(control, now);
      await act(async () => root.render(<Reader />));
    }
    // Only the first row has an active state and a target with the typed instructions, so only
    // there is the draft discarded.
    expect(latest?.isEditing).toBe(isEditing);
    // Drafts outlive the root, so one that was kept would reach the next row.
    await act(async () => latest?.draft.discard());
    await act(() => root.unmount());
  },
);
