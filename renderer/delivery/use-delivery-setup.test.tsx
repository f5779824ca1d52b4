// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useDeliverySetup } from './use-delivery-setup.ts';

/**
 * One object for the whole test, so every render gets the same store and the spy counts all
 * refreshes.
 */
const store = { refresh: vi.fn(async () => {}) };
vi.mock('../cloud/index.ts', () => ({
  isSaidAbove: async () => false,
  onReturn: () => () => {},
  service: { getState: () => ({ isAway: false }) },
}));
// The real loading hook stays in place, so only its surroundings are faked. `vi.mock` is hoisted
// above `store`, which works because the name is read when the hook runs, not when the factory
// does.
vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual('../window/use-load.ts')),
  useAi: () => ({ selection: { provider: 'claude', model: 'best' } }),
  useOperation: () => ({ setFailure: () => {} }),
  useWindowStore: () => store,
  useWorkspace: () => ({ orgId: 'o' }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Setup({ recommends }: { recommends: boolean }) {
  useDeliverySetup('s', recommends);
  return null;
}

test('a recommendation is listed as soon as it begins, also where the setup was looked at before its step', async () => {
  vi.useFakeTimers();
  let chatId: string | null = null;
  // With `chatId` null, looking gives `{}` and recommending gives a recommendation without a chat.
  // Once it is `'c'`, either gives that chat.
  const workflowSetup = vi.fn(async ({ action }: { action: string }) =>
    action === 'recommend' || chatId ? { recommendation: { chatId } } : {},
  );
  Object.assign(window, { trellane: { workflowSetup } });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Setup recommends={false} />));
  expect(store.refresh).not.toHaveBeenCalled();
  // Rendering into the same root keeps the hook's state, which is the case under test.
  await act(async () => root.render(<Setup recommends />));
  expect(workflowSetup).toHaveBeenCalledWith(expect.objectContaining({ action: 'recommend' }));
  // The AI takes a while to begin.
  chatId = 'c';
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(store.refresh).toHaveBeenCalledOnce();
  // Unmounting comes first, so the hook's cleanup still meets the fake timers.
  await act(async () => root.unmount());
  vi.useRealTimers();
});
