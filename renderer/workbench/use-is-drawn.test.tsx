// @vitest-environment jsdom
import { act, type ComponentProps } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { WindowContexts } from '../window/index.ts';
import { useIsDrawn } from './use-is-drawn.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const tab = (chatId: string) =>
  ({ id: chatId, siteId: 's', kind: 'chat', title: '', chatId }) as const;

function Tabs({ isOnScreen }: { isOnScreen: boolean }) {
  return `${useIsDrawn(tab('quiet'), isOnScreen)} ${useIsDrawn(tab('answering'), isOnScreen)}`;
}

test('the tabs of a website wait until it is chosen, but for replies that are being written', async () => {
  // Only "answering" has a run to attach to. The null for "quiet" leaves that tab undrawn while it
  // is off screen.
  const runAttach = async ({ chatId }: { chatId: string }) => (chatId === 'answering' ? {} : null);
  window.trellane = { runAttach } as unknown as TrellaneBridge;
  const contexts = { workspace: { orgId: 'o' } } as unknown as ComponentProps<
    typeof WindowContexts
  >;
  const place = document.createElement('div');
  const root = createRoot(place);
  // The async `act` lets the promise of `runAttach` settle and its state update be drawn before
  // the text is read. Rendering into the same root keeps the state of the hooks from one call to
  // the next.
  const show = (isOnScreen: boolean) =>
    act(async () =>
      root.render(
        <WindowContexts {...contexts}>
          <Tabs isOnScreen={isOnScreen} />
        </WindowContexts>,
      ),
    );
  await show(false);
  expect(place.textContent).toBe('false true');
  await show(true);
  // Off screen again, "quiet" must stay drawn: having been shown once is enough, though it has no
  // reply.
  await show(false);
  expect(place.textContent).toBe('true true');
  delete window.trellane;
});
