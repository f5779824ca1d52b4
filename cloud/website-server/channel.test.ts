import { EventEmitter } from 'node:events';
import { PassThrough } from 'node:stream';
import type { ClientChannel } from 'ssh2';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { FromSshServer } from '../../shared/cloud/index.ts';
import { RemoteChannel } from './channel.ts';

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const MEGABYTE = 1024 * 1024;

/** A connection of the desktop, which takes all output unless it is `silent`. */
function desktop(silent = false) {
  const heard: FromSshServer[] = [];
  const socket = Object.assign(new EventEmitter(), {
    readyState: WebSocket.OPEN as number,
    send: (message: string) => heard.push(JSON.parse(message)),
    ping: (sequence: string) => silent || socket.emit('pong', sequence),
    pong() {},
    terminate() {},
    close() {},
    lose(code = 1006) {
      socket.readyState = WebSocket.CLOSED;
      socket.emit('close', code);
    },
  });
  const bytes = () =>
    heard.reduce(
      (sum, message) => sum + ('data' in message ? Buffer.from(message.data, 'base64').length : 0),
      0,
    );
  return { socket: socket as typeof socket & WebSocket, heard, bytes };
}

/** A command that runs on a website's server. */
function command(kind: 'exec' | 'shell' = 'exec') {
  const signals: string[] = [];
  const [done, ended, left] = [vi.fn(), vi.fn(), vi.fn()];
  const channel = new RemoteChannel({
    signal: async (name) => signals.push(name),
    left,
    ended,
    done,
  });
  const stderr = new PassThrough();
  const remote = Object.assign(new PassThrough({ highWaterMark: 1, emitClose: false }), {
    stderr,
    close() {},
  });
  const attach = (socket: WebSocket, after?: number) =>
    channel.attach(socket, {
      type: 'open',
      ...(kind === 'exec' ? { kind, command: 'dump' } : { kind }),
      ...(after && { after }),
    });
  /** Answers whether the command may write on. */
  async function write(bytes: number): Promise<boolean> {
    await new Promise((resolve) => remote.write(Buffer.alloc(bytes), resolve));
    await vi.advanceTimersByTimeAsync(SECOND);
    return !remote.isPaused();
  }
  const exit = async (code: number) => {
    remote.on('end', () => remote.emit('close', code));
    remote.end();
    stderr.end();
    await vi.waitFor(() => expect(remote.readableEnded && stderr.destroyed).toBe(true));
  };
  channel.start(remote as unknown as ClientChannel);
  return { channel, remote, signals, done, left, attach, write, exit };
}

test('a command waits for a desktop that is away, but not for ever', async () => {
  const { attach, write, exit } = command();
  const first = desktop(true);
  attach(first.socket);
  first.socket.lose();
  expect(await write(5 * MEGABYTE)).toBe(false);
  vi.advanceTimersByTime(MINUTE);
  expect(await write(50 * MEGABYTE)).toBe(true);
  const late = desktop();
  attach(late.socket);
  await exit(0);
  expect(late.heard.at(-1)).toEqual({ type: 'exit', state: 'failed', code: null });
});

test('a computer that has slept gets what was written meanwhile, and the true end', async () => {
  const { attach, write, exit } = command();
  const asleep = desktop(true);
  attach(asleep.socket);
  vi.advanceTimersByTime(10 * MINUTE);
  await write(3 * MEGABYTE);
  await exit(3);
  const awake = desktop();
  attach(awake.socket);
  expect(awake.bytes()).toBe(3 * MEGABYTE);
  expect(awake.heard.at(-1)).toMatchObject({ type: 'exit', code: 3 });
});

test('output that nobody reads any more stays here, and the end is still told', async () => {
  const { channel, attach, write, exit } = command();
  const { socket, heard, bytes } = desktop(true);
  attach(socket);
  expect(await write(5 * MEGABYTE)).toBe(false);
  const before = bytes();
  channel.receive({ type: 'detach' }, socket);
  expect(await write(50 * MEGABYTE)).toBe(true);
  await exit(0);
  expect(bytes()).toBe(before);
  expect(heard.at(-1)).toEqual({ type: 'exit', state: 'complete', code: 0 });
});

test('a desktop that hangs up ends its command, whatever that does against it', () => {
  const { attach, signals } = command();
  const { socket } = desktop();
  attach(socket);
  socket.lose(1005);
  expect(signals).toEqual(['HUP']);
  vi.advanceTimersByTime(4000);
  expect(signals).toEqual(['HUP', 'KILL']);
});

test('a command whose input stops in the middle is ended by a signal, also when nobody comes back', () => {
  const { channel, attach, signals } = command();
  const { socket } = desktop();
  attach(socket);
  channel.receive({ type: 'input', data: 'aGFsZg==' }, socket);
  expect(channel.isLeft).toBe(false);
  socket.lose();
  vi.advanceTimersByTime(MINUTE - SECOND);
  expect(signals).toEqual([]);
  vi.advanceTimersByTime(5 * SECOND);
  expect(signals).toEqual(['HUP', 'KILL']);
});

test('an upload waits for a computer that sleeps', () => {
  const { channel, attach, signals } = command();
  const { socket } = desktop(true);
  attach(socket);
  channel.receive({ type: 'input', data: 'aGFsZg==' }, socket);
  vi.advanceTimersByTime(10 * MINUTE);
  expect(signals).toEqual([]);
});

test('the record knows when the desktop of a command is away, also one that only keeps silent', () => {
  const { attach, left } = command();
  const { socket } = desktop();
  attach(socket);
  socket.lose();
  const asleep = desktop(true);
  attach(asleep.socket);
  vi.advanceTimersByTime(2 * MINUTE);
  asleep.socket.emit('ping', Buffer.alloc(0));
  expect(left.mock.calls.flat()).toEqual([true, false, true, false]);
});

test('a command whose app was ended goes on alone, and a shell ends', () => {
  for (const [kind, ending] of [
    ['exec', []],
    ['shell', ['HUP']],
  ] as const) {
    const { channel, attach, left, signals } = command(kind);
    const { socket } = desktop();
    attach(socket);
    channel.leave();
    expect(left.mock.lastCall?.[0]).toBe(true);
    expect(signals).toEqual(ending);
  }
});

test.each([
  ['a shell', 'shell', undefined, { signals: ['HUP'], inputEnds: false }],
  ['a command in the middle of its input', 'exec', 'input', { signals: ['HUP'], inputEnds: false }],
  ['a command that may wait for input', 'exec', undefined, { signals: [], inputEnds: true }],
] as const)(
  '%s takes and shows nothing when its person has lost the access',
  (_, kind, sent, ending) => {
    const { channel, remote, attach, signals } = command(kind);
    const { socket, heard } = desktop();
    attach(socket);
    if (sent) channel.receive({ type: sent, data: 'aGFsZg==' }, socket);
    const [write, end] = [vi.spyOn(remote, 'write'), vi.spyOn(remote, 'end').mockReturnThis()];
    channel.release();
    expect(heard.at(-1)).toMatchObject({ type: 'refused' });
    const told = heard.length;
    channel.receive({ type: 'input', data: 'bW9yZQ==' }, socket);
    channel.receive({ type: 'signal', signal: 'INT' }, socket);
    socket.lose(1005);
    remote.emit('data', Buffer.from('secret'));
    vi.advanceTimersByTime(SECOND);
    expect({ signals, inputEnds: end.mock.calls.length > 0 }).toEqual(ending);
    expect([write.mock.calls, heard.length]).toEqual([[], told]);
    vi.advanceTimersByTime(61 * MINUTE);
    expect(signals).toEqual(['HUP', 'KILL']);
  },
);

test('a command that hangs without its desktop is ended at last', () => {
  const { attach, signals } = command();
  const { socket } = desktop();
  attach(socket);
  socket.lose();
  vi.advanceTimersByTime(60 * MINUTE);
  expect(signals).toEqual([]);
  vi.advanceTimersByTime(2 * MINUTE);
  expect(signals).toEqual(['HUP', 'KILL']);
});
