// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { LearningConsentSetting } from './learning-consent-setting.tsx';

// React warns about updates inside act unless the environment has set this flag.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a choice that could not be read can still be made', async () => {
  // Only PUT succeeds. Any other method gets the error answer, so the first load fails while a
  // save goes through.
  const api = async ({ method }: { method: string }) =>
    method === 'PUT' ? { consent: true } : { __trellaneApiError: { message: 'No.', status: 500 } };
  window.trellane = { api } as unknown as TrellaneBridge;
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () => root.render(<LearningConsentSetting />));
  // Looked up anew at each call and only while enabled: a box that a failed load left disabled
  // would be undefined here and fail the test.
  const box = () => place.querySelector<HTMLElement>('[role=checkbox]:not(:disabled)');
  expect([box()?.ariaChecked, place.textContent]).toEqual([
    'false',
    expect.stringContaining('could not be loaded'),
  ]);
  await act(async () => box()?.click());
  // The answer to the save takes the place of the failed load, so the error goes although no read
  // has succeeded.
  expect([box()?.ariaChecked, place.textContent]).toEqual([
    'true',
    expect.not.stringContaining('could not be loaded'),
  ]);
  act(() => root.unmount());
});
