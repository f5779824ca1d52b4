// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { WorkflowTask } from '../../shared/cloud/index.ts';
import { afterFailure, useTaskDraft } from './use-task-draft.ts';

// Only usePerson is replaced, so that the hook can run without a person's context around it; the
// rest of the module stays real.
vi.mock('../window/contexts.tsx', async (original) => ({
  ...(await original<object>()),
  usePerson: () => ({ id: 'ada' }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const before = { title: 'T', details: 'D', priority: 'low', acceptance: '', risks: '' } as const;

// The empty details count as a change like any other, because a field is left out only where it is
// undefined. With no field at all nothing can prove that the change arrived, so it collides.
test.each([
  ['saved', { title: 'Mine' }, { title: 'Mine' }],
  ['saved', { details: '' }, { details: '' }],
  ['apart', { title: 'Mine' }, { priority: 'high' }],
  ['collides', { title: 'Mine' }, { title: 'Theirs' }],
  // Taking up a declined Action changes no field of it.
  ['collides', {}, {}],
] as const)('a change without an answer is %s', (state, changes, newest) => {
  expect(afterFailure(changes, before, { ...before, ...newest })).toBe(state);
});

/**
 * Written anew by each render, so it has to be read after act has settled.
 */
let written: ReturnType<typeof useTaskDraft>;
function Action({ id, revision, title = 'T' }: { id: string; revision: number; title?: string }) {
  written = useTaskDraft('org', { ...before, title, revision } as WorkflowTask, id);
  return null;
}

test('what was typed in an Action is no conflict after a restart, until somebody else changes the same', async () => {
  const root = createRoot(document.createElement('div'));
  const show = (action: Parameters<typeof Action>[0]) =>
    act(async () => root.render(<Action {...action} />));
  await show({ id: 'now', revision: 2 });
  await act(async () => written.edit({ title: 'Mine' }));

  // Rendering null unmounts Action and drops its own state; what shows up again has to come from
  // the kept draft.
  await act(async () => root.render(null));
  await show({ id: 'now', revision: 2 });
  expect(written).toMatchObject({ changes: { title: 'Mine' }, collides: false });
  // The title was 'T' when typing began. It still is after the restart, but 'Theirs' differs from
  // it, and 'Mine' stays on top all the same.
  await show({ id: 'now', revision: 3, title: 'Theirs' });
  expect(written).toMatchObject({ changes: { title: 'Mine' }, collides: true });
});
