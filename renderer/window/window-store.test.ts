// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import type { Chat } from '../../shared/cloud/index.ts';
import { emptySnapshot, WindowStore } from './window-store.ts';

const ann = { id: 'ann', email: 'ann@studio.example', name: 'Ann' };
/**
 * The name equals the id, so an expected "from" such as w1 is really the workspace's name.
 */
const workspace = (id: string) => ({ id, name: id, shared: false, role: 'owner' });
const chat = (id: string) => ({ id, title: id, site_id: null }) as Chat;
/**
 * Each call makes new chat objects, even for the same ids, so a chat that keeps its identity
 * across two snapshots was kept by the store.
 */
const snapshot = (...chats: string[]) => ({ ...emptySnapshot, chats: chats.map(chat) });

/** Every request waits until the test answers it: the oldest to that path first. */
const waiting: { path: string; answer: (value: unknown) => void }[] = [];
/**
 * Waits for the request first, since one may go out only after an earlier answer has been worked
 * through. The path is matched by its ending. The timeout at the end lets the promises that hang
 * on the answer settle, so the state can be checked right after.
 */
async function answer(path: string, value: unknown) {
  await vi.waitFor(() => expect(waiting.some((request) => request.path.endsWith(path))).toBe(true));
  const index = waiting.findIndex((request) => request.path.endsWith(path));
  waiting.splice(index, 1)[0]?.answer(value);
  await new Promise((resolve) => setTimeout(resolve));
}

beforeEach(() => {
  localStorage.clear();
  // Emptied in place, because the bridge and the helper share this one array. Requests that a test
  // leaves unanswered would otherwise be found first by the next.
  waiting.length = 0;
  const api = ({ path }: { path: string }) =>
    new Promise((resolve) => waiting.push({ path, answer: resolve }));
  window.trellane = { api } as unknown as TrellaneBridge;
});
afterEach(() => {
  delete window.trellane;
});

/**
 * Returns with the list read and the snapshot of the selected workspace still waiting. A test that
 * needs the data must answer that one first.
 */
async function signedIn(orgId = '') {
  const store = new WindowStore(orgId);
  store.signedInAs(ann);
  const list = store.refreshWorkspaces();
  await answer('/workspaces', { workspaces: [workspace('w1'), workspace('w2')] });
  await list;
  return store;
}
const shownChats = (store: WindowStore) => store.getState().data.chats.map(({ id }) => id);

test('the first workspace is selected, a preferred one before it, a missing one not', async () => {
  const store = await signedIn();
  expect(store.getState().orgId).toBe('w1');
  store.refreshWorkspaces('w2');
  await answer('/workspaces', { workspaces: [workspace('w1'), workspace('w2')] });
  expect(store.getState().orgId).toBe('w2');
  store.refreshWorkspaces();
  await answer('/workspaces', { workspaces: [workspace('w1')] });
  expect(store.getState().orgId).toBe('w1');
});

test('what a person opened before their first workspace was known stays, and goes with every later one', async () => {
  const store = new WindowStore();
  store.signedInAs(ann);
  const keys = [store.workbenchKey];
  const then = (change: () => void) => {
    change();
    keys.push(store.workbenchKey);
  };
  const list = store.refreshWorkspaces();
  await answer('/workspaces', { workspaces: [workspace('w1'), workspace('w2')] });
  await list;
  then(() => {});
  then(() => store.selectWorkspace('w2'));
  then(() => store.sessionRenewed());
  then(() => store.signedInAs({ ...ann, id: 'ben' }));
  // Only differences count, as signing in has already raised the key once. The first workspace
  // follows none and adds nothing; w2, the renewed session and the next person add one each.
  const [first = 0] = keys;
  expect(keys.map((key) => key - first)).toEqual([0, 0, 1, 2, 3]);
});

test('choosing the workspace that is open changes nothing', async () => {
  const store = await signedIn();
  await answer('w1/snapshot', snapshot('a'));
  // Were this taken as a change, it would empty the data and readyOrg until another snapshot came.
  store.selectWorkspace('w1');
  expect(store.getState()).toMatchObject({ orgId: 'w1', readyOrg: 'w1' });
  expect(shownChats(store)).toEqual(['a']);
});

test('a workspace that the person does not have leaves theirs on screen', async () => {
  const store = await signedIn();
  await answer('w1/snapshot', snapshot('a'));
  store.refreshWorkspaces('w3');
  await answer('/workspaces', { workspaces: [workspace('w1')] });
  expect(store.getState()).toMatchObject({ orgId: 'w1', readyOrg: 'w1' });
  expect(shownChats(store)).toEqual(['a']);
});

test('whoever was removed from a workspace goes on in what they still have', async () => {
  const store = await signedIn();
  const refusal = {
    message: 'This workspace is not available.',
    status: 404,
    code: 'access_required',
  };
  // A failure arrives as an answered value of this form, not as a rejected promise; the store
  // meets it as an error thrown by its request.
  const closed = { __trellaneApiError: refusal };
  await answer('w1/snapshot', closed);
  // The refused snapshot makes the store read the list again. That selects w2 and asks for its
  // snapshot, and the failure of w1 is then dropped because w1 is no longer selected, so the error
  // stays empty.
  await answer('/workspaces', { workspaces: [workspace('w2')] });
  await answer('w2/snapshot', snapshot('a'));
  const moved = { from: 'w1', isClosed: true };
  expect(store.getState()).toMatchObject({ orgId: 'w2', readyOrg: 'w2', error: '', moved });
  const refresh = store.refresh();
  await answer('w2/snapshot', closed);
  await answer('/workspaces', { workspaces: [] });
  await refresh;
  expect(store.getState()).toMatchObject({ orgId: '', workspaces: [], error: '' });
});

test('whoever was removed from a workspace that is not on screen stays where they are, and is told', async () => {
  const store = await signedIn();
  // The store still knows w1 and w2 from the first list; w2 is missing from the new one, which is
  // how the loss is noticed.
  store.refreshWorkspaces();
  await answer('/workspaces', { workspaces: [workspace('w1')] });
  const moved = { from: 'w2', isClosed: true };
  expect(store.getState()).toMatchObject({ orgId: 'w1', moved });
});

test('the window begins where it ended, and says so when that is closed', async () => {
  const first = await signedIn();
  first.selectWorkspace('w2');
  expect(first.getState().moved).toEqual({ from: 'w1', isClosed: false });
  expect((await signedIn()).getState()).toMatchObject({ orgId: 'w2', moved: undefined });
  // On the web its address names the workspace.
  expect((await signedIn('w1')).getState()).toMatchObject({ orgId: 'w1', moved: undefined });
  for (const orgId of ['', 'w2']) {
    // The store opened with w1 made that the remembered workspace, and so does each round of this
    // loop. As this store is still on w2, choosing w2 directly would do nothing; going to w1 and
    // back makes w2 the remembered one again.
    first.selectWorkspace('w1');
    first.selectWorkspace('w2');
    const store = new WindowStore(orgId);
    store.signedInAs(ann);
    const list = store.refreshWorkspaces();
    await answer('/workspaces', { workspaces: [workspace('w1')] });
    await list;
    const moved = { from: 'w2', isClosed: true };
    expect(store.getState()).toMatchObject({ orgId: 'w1', moved });
  }
});

test('trying again finds the workspaces that could not be listed, or that there are none', async () => {
  const store = new WindowStore();
  store.signedInAs(ann);
  store.retry();
  await answer('/workspaces', { __trellaneApiError: { message: 'Busy.', status: 500 } });
  expect(store.getState().error).toBe('Busy.');
  store.retry();
  // With no workspace there is no snapshot to end the error, so the empty list has to do it.
  await answer('/workspaces', { workspaces: [] });
  expect(store.getState().error).toBe('');
  store.retry();
  await answer('/workspaces', { workspaces: [workspace('w1')] });
  expect(store.getState().orgId).toBe('w1');
});

test('a conversation created while a snapshot is under way stays', async () => {
  const store = await signedIn();
  await answer('w1/snapshot', snapshot('a'));
  store.refresh();
  // The snapshot under way does not know b. Adding b makes its ticket invalid, so the answer below
  // is ignored instead of taking b away.
  store.includeChat('w1', chat('b'));
  await answer('w1/snapshot', snapshot('a'));
  expect(shownChats(store)).toEqual(['b', 'a']);
  // The window shows w1, so a conversation of w2 is left out.
  store.includeChat('w2', chat('c'));
  store.renameChat('w1', 'a', 'New');
  expect(store.getState().data.chats.map(({ title }) => title)).toEqual(['b', 'New']);
});

test('nothing of one person reaches the next, not even what answers late', async () => {
  const store = await signedIn();
  await answer('w1/snapshot', snapshot('a'));
  const list = store.refreshWorkspaces();
  store.signedInAs({ ...ann, id: 'ben' });
  expect(store.getState()).toMatchObject({ orgId: '', readyOrg: '', workspaces: [] });
  await answer('/workspaces', { workspaces: [workspace('w1')] });
  await list;
  expect(store.getState().workspaces).toEqual([]);
});

test('an agent’s reading gives way to the person’s own choice', async () => {
  const store = await signedIn();
  await answer('w1/snapshot', snapshot());
  // The expectation is attached before anything is answered, so the rejection is already handled
  // when it comes; it is awaited at the end.
  const reading = expect(store.refreshForAgent('w2')).rejects.toThrow();
  await answer('/api/me', { user: ann });
  // By now the account is confirmed and the list is being read. The choice changes the scope, so
  // the check after that read throws.
  store.selectWorkspace('w2');
  await answer('/workspaces', { workspaces: [workspace('w2')] });
  await reading;
});

test('a snapshot without changes draws nothing anew, and one with a change only that', async () => {
  const store = await signedIn();
  await answer('w1/snapshot', snapshot('a', 'b'));
  const before = store.getState().data;
  let drawn = 0;
  store.subscribe(() => drawn++);
  store.refresh();
  await answer('w1/snapshot', snapshot('a', 'b'));
  // The parts are equal, so the old data object is kept, no field differs and no listener is
  // called.
  expect(drawn).toBe(0);
  store.refresh();
  await answer('w1/snapshot', snapshot('a', 'c'));
  const after = store.getState().data;
  expect(shownChats(store)).toEqual(['a', 'c']);
  expect([after.chats[0] === before.chats[0], after.sites === before.sites]).toEqual([true, true]);
});
