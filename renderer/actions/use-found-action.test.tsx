// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useFoundAction } from './use-found-action.ts';

// React expects this flag wherever updates are wrapped in act, and warns about them without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
/**
 * Holds the listener of the latest render, so calling it stands for the window getting focus
 * again. It must be called after a render has settled, since each new listener closes over what
 * was found by then.
 */
let comeBack = async () => {};
vi.mock('../window/index.ts', () => ({
  useWindowEvent(_: string, listener: typeof comeBack) {
    comeBack = listener;
  },
}));

let found: ReturnType<typeof useFoundAction> | undefined;
function Page(remote: Parameters<typeof useFoundAction>[0]) {
  found = useFoundAction(remote);
  return null;
}

// The first render and a new status both take up the event that is there: 'begun', then 'colour'.
// 'password' comes under the same status, so 'colour' stays until look() reads again.
test('an answer goes to what stood there when the person found it, also where its work has asked something else since', async () => {
  const answer = (status: string, event: string) =>
    ({ task: { status, revision: 1 }, events: [{ id: event }] }) as never;
  let value = answer('in_progress', 'begun');
  // One function for all renders: the hook looks again whenever reload is a new one, which would
  // take up 'password' at once.
  const reload = async () => value;
  const root = createRoot(document.createElement('div'));
  const show = () => act(async () => root.render(<Page value={value} reload={reload} />));
  for (const [status, event, seen] of [
    ['in_progress', 'begun', 'begun'],
    ['waiting_for_user', 'colour', 'colour'],
    ['waiting_for_user', 'password', 'colour'],
  ] as const) {
    value = answer(status, event);
    await show();
    expect(found?.event).toBe(seen);
  }
  await act(async () => void (await found?.look()));
  expect(found?.event).toBe('password');
});

test('while the service does not answer, the person has found nothing newer than what stood there', async () => {
  const answer = (revision: number) =>
    ({ task: { status: 'needs_approval', revision }, events: [] }) as never;
  const root = createRoot(document.createElement('div'));
  const reload = async () => undefined;
  // Revision 1 is taken from the rendered value itself, as reload gives nothing. Revision 2
  // arrives under the same status and is passed over.
  for (const revision of [1, 2])
    await act(async () => root.render(<Page value={answer(revision)} reload={reload} />));
  expect(found?.revision).toBe(1);
});

test('whoever was at the website for a moment approves the order that they have read before', async () => {
  let revision = 1;
  const answer = () =>
    ({ task: { status: 'needs_approval', revision }, events: [{ id: revision }] }) as never;
  const root = createRoot(document.createElement('div'));
  const reload = async () => answer();
  await act(async () => root.render(<Page value={answer()} reload={reload} />));
  revision = 2;
  await act(async () => comeBack());
  // Coming back hands the known revision to look(), which puts it over the one just read while the
  // event moves on to 2. Only look() without an argument takes up revision 2.
  expect(found).toMatchObject({ revision: 1, event: 2 });
  await act(async () => void (await found?.look()));
  expect(found?.revision).toBe(2);
});
