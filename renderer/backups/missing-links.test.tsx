// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { MissingLinks } from './missing-links.tsx';

vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual('../window/use-operation.ts')),
  useWorkspace: () => ({ orgId: 'o' }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('links that a backup lacks are named while its Action is shown, until somebody accepts them', async () => {
  const link = { path: 'media', place: '/srv/media' };
  let links: object[] = [];
  const accepted = vi.fn();
  const api = async ({ method, body }: { method?: string; body?: unknown }) => {
    if (method && method !== 'GET') {
      accepted(body);
      links = [{ ...link, isAccepted: true }];
    }
    return { links };
  };
  window.trellane = { api } as unknown as TrellaneBridge;
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () => root.render(<MissingLinks siteId="s" />));
  expect(place.textContent).toBe('');

  links = [{ ...link, isAccepted: false }];
  await act(async () => window.dispatchEvent(new Event('focus')));
  expect(place.textContent).toContain('media → /srv/media');
  await act(async () => place.querySelector('button')?.click());
  expect(accepted).toHaveBeenCalledExactlyOnceWith({ links: [link] });
  expect(place.textContent).toBe('');
  await act(() => root.unmount());
});
