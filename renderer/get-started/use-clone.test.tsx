// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { SiteCloneRequest } from '../../shared/bridge/index.ts';
import { useClone } from './use-clone.ts';

// React expects this flag wherever act is used, and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// Loading and operating stay real, so the hook's own loop runs. Only the workspace and the AI are
// replaced.
vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual<object>('../window/use-load.ts')),
  ...(await vi.importActual<object>('../window/use-operation.ts')),
  useWorkspace: () => ({ orgId: 'o' }),
  useAi: () => ({}),
}));

const onReady = vi.fn();
/**
 * Set anew at each render, so the test calls the latest changeFolder.
 */
let clone: ReturnType<typeof useClone> | undefined;
function Step() {
  clone = useClone('s', { onReady, onConversation() {} });
  return null;
}

test('whoever has chosen another folder reads that the copy is not there yet', async () => {
  let isChanged = false;
  const siteClone = async ({ action }: SiteCloneRequest) => {
    // Once a folder has been chosen, each later answer is not ready.
    isChanged ||= action === 'choose-folder';
    return { ready: !isChanged, chatId: null, state: 'stopped' };
  };
  Object.assign(window, { trellane: { siteClone } });
  const root = createRoot(document.body);
  await act(async () => root.render(<Step />));
  expect(onReady).toHaveBeenLastCalledWith(true);
  await act(async () => clone?.changeFolder());
  // Choosing a folder starts a new round, which announces false even before the status is read
  // again.
  expect(onReady).toHaveBeenLastCalledWith(false);
  await act(() => root.unmount());
});
