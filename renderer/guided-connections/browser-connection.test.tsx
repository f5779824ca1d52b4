// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { BrowserConnection } from './browser-connection.tsx';

// React's `act` warns unless this global is true, so it has to be set before the first render.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

// The last two values of a case are the expected alert text and the expected number of links. With
// no problem there is no alert element, so `?.textContent` gives undefined, which equals the
// case's `problem`, and no link may show.
test.each([
  ['has been refused', 'The browser helper uses an incompatible protocol.', 1],
  ['has not come yet', undefined, 0],
])(
  'whoever waits for an extension that %s reads so, with the download beside it',
  async (_case, problem, links) => {
    const registration = async () => ({ ready: false, problem });
    Object.assign(window, { trellane: { registration } });
    document.body.innerHTML = '<div id="root"></div>';
    const root = createRoot(document.getElementById('root') as HTMLElement);
    const state = { runId: 'r', status: 'waiting', browserWaiting: true } as HostingConnectorState;
    await act(async () => root.render(<BrowserConnection state={state} onError={() => {}} />));
    expect(document.querySelector('[role=alert]')?.textContent).toBe(problem);
    expect(document.querySelectorAll('a[href]')).toHaveLength(links);
    await act(() => root.unmount());
  },
);
