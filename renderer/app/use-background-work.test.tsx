// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { service, tellActionsChanged, useWorkRefusal } from '../cloud/index.ts';
import type { WindowState, WindowStore } from '../window/index.ts';
import { useForegroundRefresh, useTaskTick } from './use-background-work.ts';

// Tells React that updates are wrapped in act here; without it React warns about each one.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => {
  vi.useRealTimers();
  // The hooks choose their behaviour by whether this bridge exists, so one left behind would
  // change the next test.
  Object.assign(window, { trellane: undefined });
});

/**
 * Stays the same function between renders. The hook's effect depends on it, and a new one each
 * time would start the timer afresh.
 */
const refreshProvider = async () => {};
function Window({ store, state }: { store: WindowStore; state: WindowState }) {
  useForegroundRefresh(store, state, refreshProvider);
  return null;
}

// The bridge is there and the workspace is up to date, so the data alone sets the pace: 4 seconds
// for whoever awaits access, 15 for the other reviewers, 5 minutes for the owner. Each number of
// seconds lies beyond the first look, except the owner's 60, which must pass without one.
test.each([
  ['who awaits a first website', { role: 'reviewer', awaits_access: true }, 10, true],
  ['who may be given another one', { role: 'reviewer' }, 20, true],
  ['to whom one was shared', { role: 'reviewer', shared: true }, 20, true],
  ['who sees them all', { role: 'owner' }, 60, false],
  ['who may have been removed meanwhile', { role: 'owner' }, 301, true],
])(
  'a window that nobody touches looks soon for somebody who may get an access, and seldom for others: %s',
  async (_, data, seconds, looks) => {
    vi.useFakeTimers();
    Object.assign(window, { trellane: {} });
    const refresh = vi.fn(async () => {});
    const state = { user: { id: 'u' }, orgId: 'o', error: '', data } as unknown as WindowState;
    const store = {
      getState: () => state,
      refreshWorkspaces: async () => {},
      refresh,
    } as unknown as WindowStore;
    const root = createRoot(document.createElement('div'));
    await act(async () => root.render(<Window state={state} store={store} />));
    await act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
    expect(refresh.mock.calls.length > 0).toBe(looks);
    act(() => root.unmount());
  },
);

// Without the bridge the pace is 5 minutes, so the timer fires twice in these 10 minutes, and both
// times the hidden document holds the look back. Becoming visible then causes exactly one refresh;
// the two that were left out are not made up for.
test('a browser’s tab that was not seen for long looks at once when it is', async () => {
  vi.useFakeTimers();
  const refresh = vi.fn(async () => {});
  const state = inWorkspaces('o', { data: { role: 'owner' } });
  const store = {
    getState: () => state,
    refreshWorkspaces: async () => {},
    refresh,
  } as unknown as WindowStore;
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Window state={state} store={store} />));
  await act(() => vi.advanceTimersByTimeAsync(10 * 60_000));
  expect(refresh).not.toHaveBeenCalled();
  hidden.mockRestore();
  await act(async () => document.dispatchEvent(new Event('visibilitychange')));
  expect(refresh).toHaveBeenCalledOnce();
  act(() => root.unmount());
});

function Ticking({ state, isShown }: { state: WindowState; isShown: boolean }) {
  useTaskTick(state, isShown);
  return null;
}

/**
 * Has no readyOrg unless a test adds it, so each workspace is asked for as a whole, even if its
 * data says that it is shared.
 */
const inWorkspaces = (orgId: string, fields: object = {}) =>
  ({
    user: { id: 'u' },
    workspaces: [{ id: 'o' }, { id: 'p' }, { id: 'q' }],
    orgId,
    busy: false,
    data: {},
    ...fields,
  }) as unknown as WindowState;

// The first round takes its list at the start, with the workspace on screen in front: p, o, q.
// Turning to q during it only notes that another round is wanted. That one begins with q, now
// ready and shared, and so asked for by website in sorted order: s1, s2, then o and p.
test('every workspace has its turn, also while another one is on screen', async () => {
  const ends: (() => void)[] = [];
  const asked: string[] = [];
  const workflow = vi.fn(({ orgId, siteId }: { orgId: string; siteId?: string }) => {
    asked.push(siteId ?? orgId);
    // Each request stays open until the test ends it, which shows that only one is under way at a
    // time.
    return new Promise<void>((resolve) => ends.push(resolve));
  });
  Object.assign(window, { trellane: { workflow } });
  const root = createRoot(document.createElement('div'));
  const show = (state: WindowState) =>
    act(async () => root.render(<Ticking state={state} isShown />));
  await show(inWorkspaces('p'));
  const end = () => act(async () => ends.shift()?.());
  // The work of the first goes on while the person turns to another one.
  const sites = [{ id: 's2' }, { id: 's1' }];
  await show(inWorkspaces('q', { readyOrg: 'q', data: { shared: true, sites } }));
  expect(asked).toEqual(['p']);
  // Seven requests are made in the two rounds, so seven ends settle them all; nothing has asked
  // for a third round.
  for (let turn = 0; turn < 7; turn++) await end();
  expect(asked).toEqual(['p', 'o', 'q', 's1', 's2', 'o', 'p']);
  act(() => root.unmount());
});

test('work begins at once after a decision, or as soon as that under way has ended', async () => {
  const ends: (() => void)[] = [];
  const workflow = vi.fn(() => new Promise<void>((resolve) => ends.push(resolve)));
  Object.assign(window, { trellane: { workflow } });
  const state = inWorkspaces('o', { workspaces: [{ id: 'o' }] });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Ticking state={state} isShown />));
  // The first round, begun by showing the workspace, is over, so the next change finds nothing
  // running.
  await act(async () => ends[0]?.());
  // A change in another workspace is not listened for, only one in the workspace on screen.
  tellActionsChanged('another');
  expect(workflow).toHaveBeenCalledTimes(1);
  tellActionsChanged('o');
  expect(workflow).toHaveBeenCalledTimes(2);
  // The second request is still open, so this change starts nothing yet. It is remembered, and the
  // third request follows as soon as ends[1] is called.
  tellActionsChanged('o');
  expect(workflow).toHaveBeenCalledTimes(2);
  await act(async () => ends[1]?.());
  expect(workflow).toHaveBeenCalledTimes(3);
  await act(async () => ends[2]?.());
  // Hiding ends the ticking and clears the ticker. The change below is still heard, since
  // listening depends on the workspace alone, but it finds nobody to call.
  await act(async () => root.render(<Ticking state={state} isShown={false} />));
  tellActionsChanged('o');
  expect(workflow).toHaveBeenCalledTimes(3);
  act(() => root.unmount());
});

const Refused = ({ org }: { org: string }) => `${org}:${useWorkRefusal(org) ?? ''} `;

test('why a request for work failed is told in its workspace, until one is answered or somebody else signs in', async () => {
  vi.useFakeTimers();
  // Looked up anew at each request, so a test changes what a workspace answers by replacing its
  // entry, without rendering again.
  const answers: Record<string, () => Promise<unknown>> = {};
  const workflow = vi.fn(({ orgId }: { orgId: string }) => answers[orgId]?.());
  Object.assign(window, { trellane: { workflow } });
  const place = document.createElement('div');
  const root = createRoot(place);
  const show = (state: WindowState) =>
    act(async () =>
      root.render(
        <>
          <Ticking state={state} isShown />
          {['o', 'p', 'q'].map((org) => (
            <Refused key={org} org={org} />
          ))}
        </>,
      ),
    );
  const refused = async () => {
    // Only the last sentence of this message is shown to the person, as the expected texts below
    // tell.
    throw new Error("Error invoking remote method 'workflow': Error: This was refused.");
  };
  const idle = async () => ({ idle: true });
  Object.assign(answers, { o: refused, p: idle, q: refused });
  await show(inWorkspaces('o'));
  // The refusal in o comes first in the round, yet p and q are asked as well: a failure does not
  // end the round.
  expect(place.textContent).toBe('o:This was refused. p: q:This was refused. ');
  // While it works, it asks for no more.
  Object.assign(answers, { o: async () => ({ busy: true }), q: idle });
  // One tick later o answers that it is busy, which is no reply to the earlier failure, so its
  // refusal stays. The idle answer of q clears the one there.
  await act(() => vi.advanceTimersByTimeAsync(15_000));
  expect(place.textContent).toBe('o:This was refused. p: q: ');
  // The service was away, and answers again.
  answers.o = idle;
  // The service first fails and then answers, which counts as its return and starts a round at
  // once. No time is advanced here, so the timer has no part in clearing the refusal.
  for (const api of [refused, async () => ({ user: null })]) {
    Object.assign(window, { trellane: { workflow, api } });
    await act(() => service.ask());
  }
  expect(place.textContent).toBe('o: p: q: ');
  answers.o = refused;
  await act(() => vi.advanceTimersByTimeAsync(15_000));
  expect(place.textContent).toBe('o:This was refused. p: q: ');
  // Another user ends the old ticking, which forgets the refusals. There are no workspaces to ask
  // for now, so the empty texts can't come from new answers.
  await show(inWorkspaces('o', { user: { id: 'next' }, workspaces: [] }));
  expect(place.textContent).toBe('o: p: q: ');
  act(() => root.unmount());
});
