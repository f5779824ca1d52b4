// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ListedAction } from '../../shared/cloud/index.ts';
import { NewlyWaiting } from './newly-waiting.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('only what begins to wait while the list is shown is told, by its name', async () => {
  const action = (title: string, status: string, error?: string) =>
    ({ id: title, title, status, error }) as ListedAction;
  const old = action('Mend the form', 'needs_approval');
  const place = document.createElement('div');
  const root = createRoot(place);
  const told = async (...actions: ListedAction[]) => {
    await act(async () => root.render(<NewlyWaiting actions={actions} />));
    return place.textContent;
  };
  expect(await told(old)).toBe('');
  const reviewed = action('Update the plugin', 'review_staging');
  const said = '“Update the plugin” waits for you: Review on staging.';
  expect(await told(reviewed, old)).toBe(said);
  // Somebody has decided about the other one meanwhile.
  expect(await told(reviewed)).toBe(said);
  const stopped = action('Mend the form', 'in_progress', 'No answer.');
  expect(await told(reviewed, stopped)).toBe('“Mend the form” waits for you: Stopped.');
  await act(() => root.unmount());
});
