// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test } from 'vitest';
import type { ProviderStatus } from '../../../shared/bridge/index.ts';
import { AiConnections } from './ai-connections.tsx';

// React expects this flag wherever act is used, and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
const place = document.body.appendChild(document.createElement('div'));
const root = createRoot(place);
// Both cases share one root, so rendering null unmounts the component and an open question can't
// carry over into the next case.
afterEach(() => act(() => root.render(null)));

/**
 * The sign-out button needs both connected and canSignOut.
 */
const claude: ProviderStatus = {
  id: 'claude-code',
  name: 'Claude',
  installed: true,
  connected: true,
  canSignOut: true,
  label: 'Your Claude subscription',
  models: [],
};

test.each([0, 1])(
  'with %i replies at work, whoever signs an AI out is told what ends',
  async (replies) => {
    const runningHere = async () => ({ replies, commands: 0, terminals: 0 });
    // Set before rendering, because the component reads window.trellane while it renders.
    Object.assign(window, { trellane: { runningHere } });
    await act(() => root.render(<AiConnections providers={[claude]} refresh={async () => {}} />));
    const buttons = [...place.querySelectorAll('button')];
    // The async act lets the promise of runningHere settle, so its note is there to check.
    await act(async () => buttons.find(({ textContent }) => textContent === 'Sign out')?.click());
    expect(place.textContent).toContain('This signs you out of this provider’s CLI');
    expect(place.textContent?.includes('still works on in the background')).toBe(replies > 0);
  },
);
