// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { Ai } from '../window/index.ts';
import { useProviders } from './use-providers.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
let ai: Ai | undefined;
function Reader() {
  ai = useProviders();
  return null;
}
afterEach(() => {
  vi.useRealTimers();
  Object.assign(window, { trellane: undefined });
});

test('a tool that never answers hides the other one for a moment only', async () => {
  vi.useFakeTimers();
  const claude = { id: 'claude-code', name: 'Claude', connected: true, models: [{ id: 'sonnet' }] };
  const providers = (id: string) =>
    id === 'codex' ? new Promise(() => {}) : Promise.resolve([claude]);
  Object.assign(window, { trellane: { providers } });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  await act(async () => {
    ai?.refreshProvider();
    await vi.advanceTimersByTimeAsync(1_000);
  });
  expect(ai).toMatchObject({ isKnown: false, selection: { provider: 'claude-code' } });
  await act(() => vi.advanceTimersByTimeAsync(4_000));
  expect(ai?.isKnown).toBe(true);
  act(() => root.unmount());
});
