// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import type { ConnectorSettingsChange, SiteConnectorEntry } from '../../shared/cloud/index.ts';
import { useSettings } from './use-settings.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => {
  delete window.trellane;
});

const id = 'a3bb189e-8bf9-4c1f-9d6e-2f1d1c0b7a55';
const binding = {
  state: 'configured',
  accountId: id,
  accountLabel: 'robin@example.com',
  resourceId: 'bakery',
  resourceName: 'Bakery',
  notes: '',
  revision: 1,
  attention: null,
} as const;
const entry: SiteConnectorEntry = {
  provider: 'google-analytics',
  settings: 'single-resource',
  binding,
  accounts: [],
};

type Settings = ReturnType<typeof useSettings>;

function Card({ onDrawn }: { onDrawn: (settings: Settings) => void }) {
  onDrawn(useSettings({ org: id, site: id, provider: entry.provider }, entry, () => {}));
  return null;
}

test('notes whose save has failed are saved with the next choice', async () => {
  const bridge = vi.fn<TrellaneBridge['api']>();
  window.trellane = { api: bridge } as unknown as TrellaneBridge;
  let settings: Settings | undefined;
  const screen = createRoot(document.createElement('div'));
  const hold = (drawn: Settings) => {
    settings = drawn;
  };
  await act(() => screen.render(<Card onDrawn={hold} />));

  bridge.mockResolvedValueOnce({ __trellaneApiError: { message: 'Not now.', status: 400 } });
  await act(async () => {
    settings?.notes.type('Since May');
    settings?.notes.saveNow();
  });
  await vi.waitFor(() => expect(settings?.state.kind).toBe('failed'));

  bridge.mockImplementation(async (request) => {
    const { notes, resourceId } = Object(request).body as ConnectorSettingsChange;
    return { ...entry, binding: { ...binding, notes, resourceId, revision: 2 } };
  });
  await act(async () => settings?.change({ resourceId: 'shop' }));
  await vi.waitFor(() => expect(settings?.state.kind).toBe('saved'));
  expect(settings?.entry.binding).toMatchObject({ resourceId: 'shop', notes: 'Since May' });
  await act(() => screen.unmount());
});
