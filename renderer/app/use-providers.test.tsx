// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { lateTool } from '../chat/index.tsx';
import type { Ai } from '../window/index.ts';
import { useProviders } from './use-providers.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
/**
 * Holds what the hook gave in its latest render, so that tests can read it and call its functions
 * from outside React.
 */
let ai: Ai | undefined;
function Reader() {
  ai = useProviders();
  return null;
}
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // The chosen model is read from here, so a choice left by one test would decide what the next
  // one waits for.
  localStorage.clear();
  Object.assign(window, { trellane: undefined });
});

const SECONDS = 1000;

/** After how many seconds each tool tells of itself, which of them works, and when the window goes by it. */
test.each([
  ['one that works does not wait long for the other', 0, 600, ['claude-code'], 4],
  ['a slow one is waited for where no other works', 0, 12, ['codex'], 12],
  ['so it is where both are slow', 11, 12, ['codex'], 12],
  ['that none works is known at once', 0, 1, [], 1],
])('%s', async (_, claude, codex, working, knownAfter) => {
  vi.useFakeTimers();
  const after = { 'claude-code': claude, codex };
  // Answers for each tool after its own delay, counted from the moment when it is asked, and says
  // that it is connected if the case lists it as working.
  const providers = async (id: keyof typeof after) => {
    await new Promise((resolve) => setTimeout(resolve, after[id] * SECONDS));
    return [{ id, name: id, connected: working.includes(id), models: [{ id: 'model' }] }];
  };
  Object.assign(window, { trellane: { providers } });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time));
  void ai?.refreshProvider();
  // Whoever looks at another program meanwhile, and comes back, waits no longer for it.
  await pass(SECONDS / 2);
  // The second call comes after half a second. If it began the wait anew, the answer due at 12
  // seconds would come only at 12.5, and the check at 12 would fail.
  void ai?.refreshProvider();
  // Half a second has gone by, so this stops one millisecond before the expected moment: for 4
  // seconds, 500 + 3499 = 3999. The window must not know yet; the single millisecond after it must
  // make the difference.
  await pass((knownAfter - 0.5) * SECONDS - 1);
  expect(ai?.isKnown).toBe(false);
  await pass(1);
  expect(ai).toMatchObject({ isKnown: true, isAwaited: false });
  // Where no tool works, the list is empty and no provider may be selected.
  expect(ai?.selection?.provider).toBe(working[0]);
  act(() => root.unmount());
});

test('nobody is told to connect the tool that they chose before it has told of itself', async () => {
  vi.useFakeTimers();
  localStorage.setItem('trellane-ai-selection', '{"provider":"codex","model":"model"}');
  const claude = { id: 'claude-code', name: 'Claude', connected: true, models: [{ id: 'sonnet' }] };
  // The chosen tool never answers while the other one answers at once.
  const providers = (id: string) =>
    id === 'codex' ? new Promise(() => {}) : Promise.resolve([claude]);
  Object.assign(window, { trellane: { providers } });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  void ai?.refreshProvider();
  // Longer than the 4 seconds after which the window goes by a tool that works. It knows enough to
  // go on, but the chosen tool still counts as awaited.
  await act(() => vi.advanceTimersByTimeAsync(5 * SECONDS));
  expect(ai).toMatchObject({ isKnown: true, isAwaited: true });
  act(() => root.unmount());
});

/** What the tool tells at first, and how often the window asks in two minutes in which nobody can write. */
test.each([
  ['is late', { mayComeBack: true }, 2],
  ['is late while the window is hidden', { mayComeBack: true, hidden: true }, 0],
  ['is signed out, too old or not installed', {}, 0],
])('a tool that %s', async (_, { hidden = false, ...told }: Record<string, boolean>, asked) => {
  // The fields of the case other than hidden end up in what the tool tells of itself; without
  // mayComeBack there is nothing to wait for.
  vi.useFakeTimers();
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden);
  const tool = { id: 'codex', name: 'ChatGPT', models: [{ id: 'model' }] };
  const late = { ...tool, connected: false, ...told };
  // The first answer is used up by the refresh below. The window's own two questions get the
  // others, and with the last one the tool works, so the asking has to stop: a further question
  // would raise the count above two.
  const looks = [late, late, { ...tool, connected: true }];
  const providers = vi.fn(async (id: string) => (id === 'codex' ? [looks.shift()] : []));
  Object.assign(window, { trellane: { providers } });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  await act(async () => ai?.refreshProvider());
  // The refresh asks as well; only what the window asks by itself is to be counted.
  providers.mockClear();
  // React applies the answers when an act ends, so the two minutes pass in four steps, which lets
  // each answer take effect before more time goes by.
  for (let half = 0; half < 4; half++) await act(() => vi.advanceTimersByTimeAsync(30 * SECONDS));
  expect(providers).toHaveBeenCalledTimes(asked);
  expect(ai?.providers.some(({ connected }) => connected)).toBe(asked > 0);
  act(() => root.unmount());
});

test('what is to run here is asked of a tool that has not said that it works, and of no other', async () => {
  const tool = { id: 'codex', name: 'ChatGPT', models: [{ id: 'model' }] };
  // The refresh takes the first look, in which the tool does not work yet. The second is left for
  // the question that usable() has to ask.
  const looks = [
    { ...tool, connected: false, mayComeBack: true },
    { ...tool, connected: true },
  ];
  const providers = vi.fn(async (id: string) => (id === 'codex' ? [looks.shift()] : []));
  Object.assign(window, { trellane: { providers } });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  await act(async () => ai?.refreshProvider());
  providers.mockClear();
  const wanted = { provider: 'codex', model: 'model' } as const;
  // Runs twice; the letters themselves mean nothing. The first call asks the tool and learns that
  // it works, the second relies on that, so one question is counted in all, and none to the other
  // tool. Both give back the very object that was passed in.
  for (const _ of 'ab') await act(async () => expect(await ai?.usable(wanted)).toBe(wanted));
  expect(providers).toHaveBeenCalledTimes(1);
  act(() => root.unmount());
});

test('who never chose a model waits for the tool that an update has taken away, also after a new start', async () => {
  const tool = {
    id: 'codex',
    name: 'ChatGPT',
    installed: true,
    connected: true,
    models: [{ id: 'model' }],
  };
  const away = { ...tool, installed: false, connected: false, models: [], mayComeBack: true };
  // Read at each question, so changing it between two starts changes what the tool tells.
  let now: object = away;
  const providers = async (id: string) => (id === 'codex' ? [now] : []);
  Object.assign(window, { trellane: { providers } });
  // Mounts the hook afresh and removes it again, as a new start of the window would. What it held
  // in its own state is lost, so only something kept outside the component can link one call with
  // the next.
  const awaited = async () => {
    const root = createRoot(document.createElement('div'));
    await act(async () => root.render(<Reader />));
    await act(async () => ai?.refreshProvider());
    const late = ai && lateTool(ai);
    act(() => root.unmount());
    return late?.name;
  };
  // Who has none is not told to wait for one.
  expect(await awaited()).toBeUndefined();
  // One start in which the tool works is enough for it to be remembered; the result does not
  // matter here. The same absence that named nobody before now names the tool.
  now = { ...tool, mayComeBack: false };
  await awaited();
  now = away;
  expect(await awaited()).toBe('ChatGPT');
});
