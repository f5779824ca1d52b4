// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ListedAction } from '../../shared/cloud/index.ts';
import { LiveSentence } from './live-work.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.mock('../window/index.ts', () => ({
  useWorkspace: () => ({ data: { sites: [{ id: 's', name: 'Harbor Bakery' }] } }),
}));

test.each([
  ['qa', 'It has not passed its checks yet.'],
  ['execute', 'This work did not pass its checks on Harbor Bakery.'],
] as const)(
  'work that stopped before %s is not called live once its checks have failed',
  async (phase, says) => {
    const live = { state: 'all', siteId: 's', at: '2026-12-25T08:00:00Z' } as const;
    const task: Pick<ListedAction, 'status' | 'site_id' | 'phase' | 'error'> = {
      status: 'in_progress',
      site_id: 's',
      phase,
      error: 'It stopped.',
    };
    const root = createRoot(document.body);
    await act(async () => root.render(<LiveSentence task={task} live={live} />));
    expect(document.body.textContent).toContain(says);
    await act(() => root.unmount());
  },
);
