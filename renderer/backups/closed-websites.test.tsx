// @vitest-environment jsdom
import { act, type ComponentProps } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import type { ClosedWebsite } from '../../shared/cloud/index.ts';
import { WindowContexts } from '../window/index.ts';
import { ClosedWebsites } from './closed-websites.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a website that a restore has closed is named until it is open, with a button where it does not open by itself', async () => {
  vi.useFakeTimers();
  let websites: ClosedWebsite[] = [
    { id: 's', isCutOff: true, isStuck: false, isDiskFull: false },
    { id: 'not seen here', isCutOff: true, isStuck: true, isDiskFull: false },
  ];
  const api = vi.fn(async () => ({ websites }));
  window.trellane = { api } as unknown as TrellaneBridge;
  const contexts = {
    workspace: { orgId: 'o', data: { sites: [{ id: 's', name: 'Bakery' }] }, ready: true },
    navigation: { route: { page: 'actions' } },
  } as unknown as ComponentProps<typeof WindowContexts>;
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () =>
    root.render(
      <WindowContexts {...contexts}>
        <ClosedWebsites />
      </WindowContexts>,
    ),
  );
  expect(place.textContent).toContain('Bakery is closed for visitors');
  expect(place.querySelector('button')).toBeNull();

  const later = () => act(() => vi.advanceTimersByTimeAsync(3000));
  websites = [{ id: 's', isCutOff: true, isStuck: true, isDiskFull: true }];
  await later();
  expect(place.textContent).toContain('the disk of its server is full');
  expect(place.querySelectorAll('button')).toHaveLength(1);
  websites = [];
  await later();
  expect(place.textContent).toBe('');
  await act(async () => root.unmount());
  vi.useRealTimers();
  delete window.trellane;
});
