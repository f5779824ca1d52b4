// @vitest-environment jsdom
import { act, type ComponentProps } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { UNKNOWN_REQUEST } from '../../shared/cloud/index.ts';
import { RestoreNote } from './restore-note.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const older = { __trellaneApiError: { message: 'Too old.', status: 404, code: UNKNOWN_REQUEST } };

test.each([
  ['every page says', { websites: [] }, ''],
  ['an older service tells no page', older, 'Bakery is closed for visitors'],
])(
  'whether a conversation says that its website was left closed, where %s',
  async (_, told, shown) => {
    const last = { chatId: 'c', at: new Date().toISOString(), isUntold: true, state: 'closed' };
    const api = async ({ path }: { path: string }) =>
      path.endsWith('/closed-by-restore') ? told : { last };
    window.trellane = { api } as unknown as TrellaneBridge;
    const place = document.createElement('div');
    const root = createRoot(place);
    const site = { id: 's', name: 'Bakery' } as ComponentProps<typeof RestoreNote>['site'];
    await act(async () =>
      root.render(<RestoreNote orgId={`o${shown}`} chatId="c" isCutOff={true} site={site} />),
    );
    if (shown) expect(place.textContent).toContain(shown);
    else expect(place.textContent).toBe('');
    await act(async () => root.unmount());
    delete window.trellane;
  },
);
