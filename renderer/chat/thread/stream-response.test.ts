// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import type { AppAction, RunEvent, RunSnapshot } from '../../../shared/runs/index.ts';
import { appActionEvent } from '../../window/index.ts';
import { type ReplyUpdate, ResponseEnded } from './messages.ts';
import { streamResponse } from './stream-response.ts';

/**
 * The conditional type spreads over the union, so `runId` is taken from one event type at a time.
 * A plain Omit on the union would keep just the fields that all events share, and `text` or `tool`
 * would be lost.
 */
type Sent = RunEvent extends infer Event
  ? Event extends RunEvent
    ? Omit<Event, 'runId'>
    : never
  : never;

const done = (fields = {}): Sent => ({
  type: 'done',
  text: '',
  canceled: false,
  images: [],
  ...fields,
});
const text = (value: string): Sent => ({ type: 'text', text: value });
const moment = () => new Promise((resolve) => setTimeout(resolve));

/** A reply whose main process is the test. */
function reply(options: { live?: RunSnapshot | null; save?: () => Promise<never> } = {}) {
  let listener = (_event: RunEvent) => {};
  // `live` has three cases: left out, the reply is a new one that saves its message first; a
  // snapshot is joined; null stands for a conversation whose run has ended. A new run gets its id
  // when the stream calls `run`.
  let runId = options.live?.runId ?? '';
  let stop: (() => void) | undefined;
  const abort = new AbortController();
  const bridge = {
    run: vi.fn(async (input: { runId: string }) => {
      runId = input.runId;
      return { started: true } as const;
    }),
    runAttach: vi.fn(async () => options.live ?? null),
    cancel: vi.fn(async () => null),
    onRunEvent: (next: (event: RunEvent) => void) => {
      listener = next;
      return () => {};
    },
  };
  const updates: ReplyUpdate[] = [];
  const stream = streamResponse({
    bridge,
    orgId: 'w1',
    signal: abort.signal,
    onStop: (next) => {
      stop = next;
    },
    reply:
      options.live === undefined
        ? {
            selection: { provider: 'codex', model: 'a' },
            save: options.save ?? (async () => ({ chatId: 'c1', messageId: 'm1' })),
          }
        : { joins: { chatId: 'c1' } },
  });
  // Reads with next() because the outcome is the generator's return value, which a for await loop
  // would drop. It starts at once, so the stream has run up to its first await, and has handed
  // over `stop`, before reply() returns.
  const outcome = (async () => {
    for (;;) {
      const next = await stream.next();
      if (next.done) return next.value;
      updates.push(next.value);
    }
  })();
  return {
    bridge,
    outcome,
    abort,
    stop: () => stop?.(),
    /** The reply as a reader sees it at the end. */
    shown: () => Object.assign({}, ...updates) as ReplyUpdate,
    // The first pause lets the stream save and call `run`, so that `runId` is set before the
    // events carry it; RunReader drops events with another id. The second lets the stream read
    // them before the test goes on.
    async send(...events: Sent[]) {
      await moment();
      for (const event of events) listener({ runId, ...event } as RunEvent);
      await moment();
    },
  };
}

test('a reply grows, and ends with what was saved', async () => {
  const { send, outcome, shown } = reply();
  const step = { id: 's', name: 'Command', state: 'running' } as const;
  await send(text('One'), { type: 'tool', tool: step });
  // The step has the same id as the running one, so it replaces that one in `activity` instead of
  // adding a second.
  await send({ type: 'tool', tool: { ...step, state: 'complete' } }, text('One two'));
  // A count of zeros leaves no usage in the reply expected below.
  await send({ type: 'usage', usage: { inputTokens: 0, outputTokens: 0, cachedInputTokens: 0 } });
  await send(done({ savedMessageId: 'r1' }));
  expect(await outcome).toEqual({ kind: 'complete' });
  expect(shown()).toEqual({
    text: 'One two',
    activity: [{ ...step, state: 'complete' }],
    savedMessageId: 'r1',
    savedImages: [],
  });
});

test.each<[string, Sent[], object]>([
  ['stopped elsewhere', [done({ canceled: true })], { kind: 'stopped' }],
  [
    'failed, though its end says canceled',
    [{ type: 'error', message: 'No credit.' }, done({ canceled: true })],
    { kind: 'failed', error: 'No credit.' },
  ],
])('a reply that was %s', async (_, events, expected) => {
  const { send, outcome } = reply();
  await send(...events);
  expect(await outcome).toEqual(expected);
});

test('a refused reply says why, in one sentence', async () => {
  const refused = reply();
  // This is still in time: the stream is waiting for the save and calls `run` in a later
  // microtask.
  refused.bridge.run.mockRejectedValue(
    new Error(
      "Error invoking remote method 'trellane:run': Error: Finish the other response first.",
    ),
  );
  expect(await refused.outcome).toEqual({
    kind: 'failed',
    error: 'Finish the other response first.',
  });
});

test('a stop while the message is saved starts nothing', async () => {
  const early = reply();
  // `save` has already resolved and wins the race against the halt, so it is the isHalted check in
  // RunReader.start that keeps `run` from being called.
  early.stop();
  expect(await early.outcome).toEqual({ kind: 'stopped' });
  expect(early.bridge.run).not.toHaveBeenCalled();
});

test('a stop is sent once, and comes too late for a reply that has ended', async () => {
  const late = reply();
  await late.send(text('Almost'));
  // The last events arrive before the cancellation is answered, so lastWords() still finds them.
  // The end is not canceled, so applyLate() takes back the stop and the outcome is complete.
  late.bridge.cancel.mockImplementation(async () => {
    await late.send(text('All of it'), done({ savedMessageId: 'r1' }));
    return null;
  });
  late.stop();
  late.stop();
  expect(await late.outcome).toEqual({ kind: 'complete' });
  expect(late.bridge.cancel).toHaveBeenCalledTimes(1);
  expect(late.shown()).toMatchObject({ text: 'All of it', savedMessageId: 'r1' });
});

test('a reply that runs already is joined where it stands', async () => {
  const live: RunSnapshot = {
    runId: 'r9',
    messageId: 'm1',
    text: 'So far',
    startedAt: 7,
    activity: [],
  };
  const joined = reply({ live });
  // The event replaces the text of the snapshot and is not added to it. The empty text of the end
  // leaves it as it is.
  await joined.send(text('So far, so good'), done());
  expect(await joined.outcome).toEqual({ kind: 'complete' });
  expect(joined.shown().text).toBe('So far, so good');
  await expect(reply({ live: null }).outcome).rejects.toBeInstanceOf(ResponseEnded);
});

test('a stop before the running reply is found still stops it', async () => {
  const joined = reply({
    live: { runId: 'r9', messageId: 'm1', text: '', startedAt: 7, activity: [] },
  });
  // The snapshot has not been read yet, so there is no run id to cancel. RunReader remembers that
  // the run is unwanted, and join() halts it again once it knows r9.
  joined.stop();
  expect(await joined.outcome).toEqual({ kind: 'stopped' });
  expect(joined.bridge.cancel).toHaveBeenCalledWith('r9');
});

const raised = vi.fn();
const listen = (event: Event) => raised((event as CustomEvent).detail);
afterEach(() => {
  window.removeEventListener(appActionEvent, listen);
  raised.mockReset();
});

test.each([
  [false, ['refresh', 'exploration-start']],
  [true, ['refresh']],
])('an exploration waits for a good end (stopped: %s)', async (canceled, kinds) => {
  window.addEventListener(appActionEvent, listen);
  const action = (fields: object): Sent => ({
    type: 'app-action',
    appAction: { orgId: 'w1', actorId: 'ann', ...fields } as AppAction,
  });
  const exploration = (runId: string) => action({ kind: 'exploration-start', chatId: 'c2', runId });
  const { send, outcome } = reply();
  // Both explorations are for c2, so the second replaces the first. `refresh` is raised as it
  // arrives and therefore comes before the exploration, which waits for an end that is not
  // canceled.
  await send(exploration('first'), action({ kind: 'refresh' }), exploration('second'));
  await send(done({ canceled }));
  await outcome;
  expect(raised.mock.calls.map(([detail]) => detail.kind)).toEqual(kinds);
  // The last call is the exploration after a good end and the refresh after a canceled one, which
  // has no runId to compare.
  expect(raised.mock.lastCall?.[0]).toMatchObject({
    sourceChatId: 'c1',
    ...(!canceled && { runId: 'second' }),
  });
});
