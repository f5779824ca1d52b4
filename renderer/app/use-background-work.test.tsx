// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { WindowState, WindowStore } from '../window/index.ts';
import { useForegroundRefresh } from './use-background-work.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => {
  vi.useRealTimers();
  Object.assign(window, { trellane: undefined });
});

const refreshProvider = async () => {};
function Window({ store, state }: { store: WindowStore; state: WindowState }) {
  useForegroundRefresh(store, state, refreshProvider);
  return null;
}

test.each([
  ['who awaits a first website', { role: 'reviewer', awaits_access: true }, 10, true],
  ['who may be given another one', { role: 'reviewer' }, 20, true],
  ['to whom one was shared', { role: 'reviewer', shared: true }, 20, true],
  ['who sees them all', { role: 'owner' }, 60, false],
])(
  'new access is looked for without a touch of the window only for somebody who may get it: %s',
  async (_, data, seconds, looks) => {
    vi.useFakeTimers();
    Object.assign(window, { trellane: {} });
    const refresh = vi.fn(async () => {});
    const state = { user: { id: 'u' }, orgId: 'o', error: '', data } as unknown as WindowState;
    const store = {
      getState: () => state,
      refreshWorkspaces: async () => {},
      refresh,
    } as unknown as WindowStore;
    const root = createRoot(document.createElement('div'));
    await act(async () => root.render(<Window state={state} store={store} />));
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
    expect(refresh.mock.calls.length > 0).toBe(looks);
    act(() => root.unmount());
  },
);
