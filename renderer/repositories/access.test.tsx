// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useRepository, useRepositoryChange } from './access.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const scope = { orgId: 'studio', siteId: 'bakery', kind: 'context' } as const;
const hear = vi.fn();

function Explorer({ refresh }: { refresh: number }) {
  useRepository(scope, refresh);
  useRepositoryChange(scope, hear);
  return null;
}

// Two looks at the same repository: the first only makes a version known, and the second finds
// another and has to report it exactly once.
test('an open document hears of a version that the copy had before it was looked at again', async () => {
  let head = 'one';
  // Reads `head` at the time of the call, so changing the variable is enough to give the next look
  // a new version.
  const repository = async () => ({ state: 'ready', snapshot: { head, files: [] } });
  window.trellane = { repository } as never;
  const root = createRoot(document.createElement('div'));
  const show = (refresh: number) => act(async () => root.render(<Explorer refresh={refresh} />));
  await show(0);
  expect(hear).not.toHaveBeenCalled();
  head = 'two';
  // Only the number differs from the rendering before; the scope stays the same object.
  await show(1);
  expect(hear).toHaveBeenCalledOnce();
  await act(() => root.unmount());
});
