// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import type { ConnectorSettingsChange, SiteConnectorEntry } from '../../shared/cloud/index.ts';
import { forgetKeptWords, WindowStore } from '../window/index.ts';
import { useSettings } from './use-settings.ts';

// Every hook here sees the same person, whose id is also the one cleaned up after each test.
vi.mock('../window/contexts.tsx', () => ({ usePerson: () => ({ id: 'ada' }) }));
// React warns about state updates in `act` unless the environment declares that it supports it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// Both the bridge on `window` and the kept words outlive a test. Without this, notes left unsaved
// in one test would turn up in the field of the next.
afterEach(() => {
  delete window.trellane;
  return forgetKeptWords('ada');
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

type CardProps = {
  onDrawn: (settings: Settings) => void;
  onConflict: (text: string) => void;
  initial: SiteConnectorEntry;
};

/**
 * A hook can run only inside a component, so this one draws nothing and hands the hook's result
 * out on each render.
 */
function Card({ onDrawn, onConflict, initial }: CardProps) {
  onDrawn(useSettings({ org: id, site: id, provider: entry.provider }, initial, onConflict));
  return null;
}

/** The settings on a page, and what the service is asked. */
async function shown(initial = entry) {
  const bridge = vi.fn<TrellaneBridge['api']>();
  window.trellane = { api: bridge } as unknown as TrellaneBridge;
  // A holder instead of a plain value: each render overwrites `settings`, so a test that reads it
  // after an `act` gets the latest one.
  const drawn: { settings?: Settings } = {};
  const screen = createRoot(document.createElement('div'));
  const onDrawn = (settings: Settings) => {
    drawn.settings = settings;
  };
  const onConflict = vi.fn();
  await act(() => screen.render(<Card {...{ onDrawn, onConflict, initial }} />));
  return {
    bridge,
    onConflict,
    drawn,
    leave: () => act(() => screen.unmount()),
    isNow: (kind: string) => vi.waitFor(() => expect(drawn.settings?.state.kind).toBe(kind)),
    type: (text: string) =>
      act(async () => {
        drawn.settings?.notes.type(text);
        drawn.settings?.notes.saveNow();
      }),
  };
}
/**
 * `Object` turns a missing request into an empty object, so the result is undefined instead of an
 * exception.
 */
const bodyOf = (request: unknown) => Object(request).body as ConnectorSettingsChange;

test('notes whose save has failed are saved with the next choice', async () => {
  const { bridge, drawn, leave, isNow, type } = await shown();
  // The bridge tells of a refusal in a resolved value with `__trellaneApiError`; a lost connection
  // is a rejected promise instead, as in later tests.
  bridge.mockResolvedValueOnce({ __trellaneApiError: { message: 'Not now.', status: 400 } });
  await type('Since May');
  await isNow('failed');

  bridge.mockImplementation(async (request) => {
    // The answer echoes the notes it was sent. 'Since May' in the entry below therefore proves
    // that the choice carried them, although only `resourceId` was changed.
    const { notes, resourceId } = bodyOf(request);
    return { ...entry, binding: { ...binding, notes, resourceId, revision: 2 } };
  });
  await act(async () => drawn.settings?.change({ resourceId: 'shop' }));
  await isNow('saved');
  expect(drawn.settings?.entry.binding).toMatchObject({ resourceId: 'shop', notes: 'Since May' });
  await leave();
});

test('settings are read anew where somebody else has disconnected their account', async () => {
  const { bridge, onConflict, leave, type } = await shown();
  const message = 'This account is no longer connected.';
  // The code makes this a stale entry: `useSettings` treats 'account_not_found' like
  // 'revision_conflict'.
  const refusal = { message, status: 409, code: 'account_not_found' };
  bridge.mockResolvedValueOnce({ __trellaneApiError: refusal });
  await type('Since May');
  await vi.waitFor(() => expect(onConflict).toHaveBeenCalledWith(message));
  await leave();
});

test('after a lost answer the same change is sent again, and the next one builds on it', async () => {
  const { bridge, drawn, leave, isNow, type } = await shown();
  let revision = 1;
  // Answers are remembered by request id, so the same request sent twice raises the revision once
  // and gets the same answer.
  const answered = new Map<string, object>();
  let isLost = true;
  bridge.mockImplementation(async (request) => {
    const body = bodyOf(request);
    const conflict = {
      message: 'Someone else changed it.',
      status: 409,
      code: 'revision_conflict',
    };
    if (!answered.has(body.requestId)) {
      if (body.revision !== revision) return { __trellaneApiError: conflict };
      revision += 1;
      const saved = { ...entry, binding: { ...binding, notes: body.notes, revision } };
      answered.set(body.requestId, saved);
    }
    // Thrown after the change was stored: the service is now at revision 2 while the window still
    // knows revision 1.
    if (isLost) throw new TypeError('fetch failed');
    return answered.get(body.requestId);
  });
  await type('One');
  await isNow('failed');
  isLost = false;
  await type('One, two');
  await isNow('saved');
  // 'One' made revision 2, its repetition got the stored answer, and 'One, two' built on that to
  // make 3. A repetition under a new request id would have sent revision 1 against 2 and met the
  // conflict.
  expect(drawn.settings?.entry.binding).toMatchObject({ notes: 'One, two', revision: 3 });
  await leave();
});

test('what waits on a slow line is not saved once another person is here, and comes back to its own', async () => {
  const store = new WindowStore();
  const ada = { id: 'ada', name: 'Ada', email: 'ada@example.com' };
  store.signedInAs(ada);
  const { bridge, drawn, leave, type } = await shown();
  let answer = (_: SiteConnectorEntry) => {};
  bridge.mockImplementation(
    () =>
      new Promise((resolve) => {
        // The answer is held back until the test gives it, which keeps the first change under way
        // while the notes wait behind it.
        answer = resolve;
      }),
  );
  await act(async () => drawn.settings?.change({ resourceId: 'shop' }));
  await type('Mine');
  // Typed without `saveNow`, so these words exist only in the field when the person changes.
  await act(async () => drawn.settings?.notes.type('Mine alone'));
  store.signedInAs({ ...ada, id: 'june' });
  await leave();
  await act(async () => answer(entry));
  // Just the choice of 'shop' went out. The waiting notes did not follow when its answer came,
  // because June was signed in by then.
  expect(bridge.mock.calls.filter(([{ method }]) => method !== 'GET')).toHaveLength(1);

  store.signedInAs(ada);
  const again = await shown();
  expect(again.drawn.settings?.notes.text).toBe('Mine alone');
  await again.leave();
});

test('whoever loses against another window keeps what they typed', async () => {
  const { bridge, leave, type } = await shown();
  const conflict = { message: 'Someone else changed it.', status: 409, code: 'revision_conflict' };
  // Refuses every request, not just the first, so the save on leaving can't get through either.
  bridge.mockResolvedValue({ __trellaneApiError: conflict });
  await type('Mine');
  await vi.waitFor(() => expect(bridge).toHaveBeenCalled());
  await leave();
  const theirs = { ...entry, binding: { ...binding, notes: 'Theirs', revision: 2 } };
  const again = await shown(theirs);
  // Both texts survive, theirs first, with an empty line between them.
  expect(again.drawn.settings?.notes.text).toBe('Theirs\n\nMine');
  await again.leave();
  // Leaving sends the joined text on top of their revision 2; with the old revision 1 it would
  // meet the same conflict again.
  expect(bodyOf(again.bridge.mock.lastCall?.[0])).toMatchObject({
    revision: 2,
    notes: 'Theirs\n\nMine',
  });
});

test('notes that could not be saved are there again', async () => {
  const { bridge, isNow, leave, type } = await shown();
  // Every attempt is lost, including one made on leaving, so the text can only come back from what
  // was kept in the window.
  bridge.mockRejectedValue(new TypeError('fetch failed'));
  await type('Mine');
  await isNow('failed');
  await leave();
  const again = await shown();
  expect(again.drawn.settings?.notes.text).toBe('Mine');
  await again.leave();
});
