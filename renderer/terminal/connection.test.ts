/*
 * Runs `connectTerminal` against a bridge and an emulator made of plain functions, which note what
 * they are given in the variables below. `connect` answers the attach request with a snapshot and
 * lets its output count as drawn; a test then pushes events, types or changes the area, and looks
 * at `requests`, `screen` and `display`. `beforeEach` resets that record, so no test sees
 * another's requests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type {
  TerminalEvent,
  TerminalRequest,
  TerminalSnapshot,
  TerminalState,
} from '../../shared/bridge/index.ts';
import { connectTerminal, openingDisplay } from './connection.ts';
import type { Emulator } from './emulator.ts';

const id = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const scope = { orgId: id(1), siteId: id(2), tabId: id(3) };
const fresh: TerminalState = { running: false, program: null, exitCode: null, historyError: false };
const running: TerminalState = { ...fresh, running: true, program: 'shell' };

let requests: TerminalRequest[];
/**
 * Looked up at each request, so a test can replace it while the connection is open.
 */
let answer: (request: TerminalRequest) => TerminalSnapshot | null;
let push: (event: object) => void;
let press: (text: string) => void;
let screen: string;
/**
 * Callbacks of writes that wait to be told their text is drawn. Until they are called, the
 * connection holds events back.
 */
let drawn: (() => void)[];
let display: typeof openingDisplay;
let visible: boolean;
let size: { cols: number; rows: number };
const focus = vi.fn();
/**
 * A timer fires after the promise callbacks that are already waiting, so the attach answer has
 * been handled by then.
 */
const tick = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => {
  focus.mockClear();
  requests = [];
  answer = () => null;
  screen = '';
  drawn = [];
  display = openingDisplay;
  visible = true;
  size = { cols: 80, rows: 24 };
});

async function connect(snapshot: Partial<TerminalSnapshot>, attached = true) {
  answer = ({ action }) =>
    action === 'attach' ? { ...fresh, output: '', sequence: 0, ...snapshot } : null;
  // What the emulator was last fitted to, while the outer `size` is what its area would hold. They
  // differ until `fit` is called, which is how a change of size is noticed.
  let now = { cols: 80, rows: 24 };
  const emulator: Emulator = {
    size: () => now,
    isVisible: () => visible,
    fit: () => {
      now = size;
    },
    focus,
    write(text, written) {
      screen += text;
      if (written) drawn.push(written);
    },
    clear: () => {
      screen = '';
    },
    enableInput() {},
    onInput: (listener) => {
      press = listener;
    },
    close() {},
  };
  const connection = connectTerminal({
    bridge: {
      async terminal(request) {
        requests.push(request);
        return answer(request);
      },
      onTerminalEvent(callback) {
        // The event is spread last, so a test can give it another tab's id.
        push = (event) => callback({ ...scope, ...event } as TerminalEvent);
        return () => {};
      },
    },
    scope,
    initialProgram: 'codex',
    emulator,
    show: (change) => {
      display = { ...display, ...change };
    },
  });
  await tick();
  // With `attached` false the callbacks stay in `drawn`, and the test itself decides when the kept
  // output is done.
  if (attached) for (const written of drawn.splice(0)) written();
  await tick();
  return connection;
}
const asked = (action: string) => requests.filter((request) => request.action === action);

test.each<[string, Partial<TerminalSnapshot>, number]>([
  ['a fresh tab', {}, 1],
  ['a tab that ran before', { program: 'shell', exitCode: 0 }, 0],
  ['a tab whose history is unreadable', { historyError: true }, 0],
  ['a tab whose program runs', running, 0],
])('%s starts its program by itself: %s %i', async (_case, snapshot, starts) => {
  await connect(snapshot);
  expect(asked('start')).toHaveLength(starts);
  // A running program is told the size on attaching; a fresh tab sends it with its start instead.
  expect(asked('resize')).toHaveLength(snapshot.running ? 1 : 0);
  expect(display.working).toBe(false);
});

test('events that come while the kept output is drawn follow it, each once', async () => {
  await connect({ ...running, output: 'kept ', sequence: 5 }, false);
  // The snapshot already covers sequence 5, so this one is dropped and 6 is drawn. The 7 below
  // belongs to another tab; it doesn't move the count, so this tab's own 7 still arrives.
  push({ sequence: 5, type: 'output', data: 'old ' });
  push({ sequence: 6, type: 'output', data: 'new ' });
  push({ sequence: 7, type: 'output', data: 'newer', tabId: id(4) });
  expect(screen).toBe('kept ');
  for (const written of drawn) written();
  expect(screen).toBe('kept new ');
  push({ sequence: 7, type: 'state', state: { ...running, running: false, exitCode: 1 } });
  expect(display.state).toMatchObject({ running: false, exitCode: 1 });
});

test('a long paste goes out in order, in pieces that cut no character', async () => {
  await connect(running);
  // A first piece of 65,536 would end inside the emoji, which takes two units, so it stops at
  // 65,535. The second holds the emoji and 65,534 of the b's, and 70,000 less 65,534 leaves 4,466.
  const text = `${'a'.repeat(65_535)}😀${'b'.repeat(70_000)}`;
  press(text);
  const pieces = asked('write').map((request) => (request.action === 'write' ? request.data : ''));
  expect(pieces.map(({ length }) => length)).toEqual([65_535, 65_536, 4_466]);
  expect(pieces.join('')).toBe(text);
  // Once the program has ended, typing sends nothing, so the count stays at three.
  push({ sequence: 1, type: 'state', state: { ...running, running: false } });
  press('x');
  expect(asked('write')).toHaveLength(3);
});

test('after its access was lost the terminal shows and sends nothing more', async () => {
  await connect({ ...running, output: 'secret' });
  push({ sequence: 1, type: 'access-lost' });
  // Both later events have higher sequences, so it is the lost access that stops them and not
  // their order.
  push({ sequence: 2, type: 'output', data: 'late' });
  push({ sequence: 3, type: 'state', state: running });
  press('x');
  expect(screen).toBe('');
  expect(asked('write')).toHaveLength(0);
  expect(display).toMatchObject({
    denied: true,
    state: undefined,
    error: 'Website access changed. Reopen the terminal after access is restored.',
  });
});

test('a terminal that comes into sight takes the focus, and tells its size only when that changed', async () => {
  visible = false;
  const connection = await connect(running);
  expect(focus).not.toHaveBeenCalled();
  // Forgets the attaching and its resize, so that what follows counts only what `areaChanged`
  // sends.
  requests = [];
  visible = true;
  connection.areaChanged();
  expect(focus).toHaveBeenCalledOnce();
  expect(requests).toEqual([]);
  size = { cols: 100, rows: 30 };
  connection.areaChanged();
  // It was already in sight, so the focus isn't taken a second time.
  expect(focus).toHaveBeenCalledOnce();
  expect(requests).toEqual([{ ...scope, action: 'resize', size }]);
});

test('a failure is told in its own words', async () => {
  const connection = await connect(running);
  answer = () => {
    // Electron puts such words around an error from the main process; only the last part should
    // reach the person.
    throw new Error("Error invoking remote method 'trellane:terminal': Error: Codex is missing.");
  };
  await connection.start('codex');
  expect(display).toMatchObject({ error: 'Codex is missing.', working: false });
});
