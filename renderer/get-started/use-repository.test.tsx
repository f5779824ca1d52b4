// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useRepository } from './use-repository.ts';

/**
 * Hoisted because Vitest lifts the mock factories above the imports, where an ordinary constant
 * would not be initialised yet. Both tests share this object and nothing resets it: the second one
 * relies on the first having left isSilent false and sent empty.
 */
const cloud = vi.hoisted(() => ({
  isSilent: false,
  boundId: '1',
  bound: 'ann/bakery',
  sent: [] as unknown[],
}));
vi.mock('../cloud/index.ts', async (original) => ({
  ...(await original<object>()),
  // Silence is checked before anything else, so every request fails alike. A POST is recorded and
  // answered with the repository it asked for; a request without a body gets the bound one. The id
  // stays boundId in both cases.
  ask: async ({ path, method }: Request, { body }: { body?: { repository: string } }) => {
    if (cloud.isSilent) throw new Error('The service does not answer.');
    const repositories = [{ id: '1', name: 'ann/bakery' }];
    if (path.includes('/github/')) return { repositories };
    if (method === 'POST') cloud.sent.push(body);
    return { repository: body?.repository ?? cloud.bound, id: cloud.boundId };
  },
}));
vi.mock('../window/index.ts', async () => ({
  ...(await vi.importActual('../window/use-load.ts')),
  // With window events switched off, a new reading can only come from the retry timer or from a
  // call to refresh.
  useWindowEvent: () => {},
  useWorkspace: () => ({ orgId: 'o' }),
}));
interface Request {
  path: string;
  method: string;
}
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// The hook waits five seconds before it tries again; fake timers let a test pass that time at
// once.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

let latest: ReturnType<typeof useRepository> | undefined;
function Reader() {
  latest = useRepository('s', true);
  return null;
}

test('a website’s repository stays known while the service is silent, and is read as soon as it is not', async () => {
  cloud.isSilent = true;
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  expect(latest).toMatchObject({ bound: undefined, failure: 'The service does not answer.' });

  cloud.isSilent = false;
  // Exactly the hook's TRY_AGAIN: the timer set by the failure fires, raises attempt and so loads
  // again.
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(latest).toMatchObject({ bound: 'ann/bakery', failure: '' });

  cloud.isSilent = true;
  // A failed reading sets only the failure, so the repository read before has to survive it.
  await act(async () => latest?.refresh());
  expect(latest).toMatchObject({ bound: 'ann/bakery', failure: 'The service does not answer.' });

  // It was deleted at GitHub, and made anew.
  Object.assign(cloud, { isSilent: false, boundId: '0' });
  // The listed repository still has the name ann/bakery, but its id '1' does not match the bound
  // '0'. The id decides wherever there is one, so bound becomes null.
  await act(async () => latest?.refresh());
  expect(latest).toMatchObject({ bound: null, failure: '' });
  await act(() => root.unmount());
});

test('a colleague’s repository is known by its name, and replaced only by whoever has read that', async () => {
  Object.assign(cloud, { boundId: '7', bound: 'robin/bakery' });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Reader />));
  // Id '7' is not among those listed, hence null for bound, while present still carries the name
  // from the binding.
  expect(latest).toMatchObject({ bound: null, present: 'robin/bakery' });
  await act(async () => latest?.bind('ann/bakery'));
  // The first answer has made ann/bakery the present one, so this second call names nothing to
  // replace. Each call needs its own act, as latest must come from the render after the one
  // before.
  await act(async () => latest?.bind('ann/bakery'));
  expect(cloud.sent).toEqual([
    { repository: 'ann/bakery', replaces: 'robin/bakery' },
    { repository: 'ann/bakery' },
  ]);
  await act(() => root.unmount());
});
