import { constants } from 'node:os';
import type { ClientChannel } from 'ssh2';
import { WebSocket } from 'ws';
import {
  type FromSshServer,
  type OpenSshChannel,
  sshBytes,
  type ToSshServer,
} from '../../shared/cloud/index.ts';
import { Backlog } from './backlog.ts';
import { graceOf, putsBack } from './commands.ts';
import { closeChannel } from './limits.ts';
import { LONGEST_SLEEP } from './live-access.ts';

type Ending = Extract<FromSshServer, { type: 'exit' | 'refused' }>;

interface ChannelOwner {
  /** Sends a signal to all that the channel runs. Answers when it has arrived, or can't. */
  signal(name: string): Promise<unknown>;
  /** Called whenever its desktop goes, and whenever that comes back; also when it puts back what it has begun. */
  left(isLeft: boolean, isPuttingBack?: boolean): void;
  /** Called once, when nothing of it runs any more. Without a code nothing has run, with null nobody knows. */
  ended(exitCode?: number | null): void;
  /** Called when nobody will ask for the channel again. */
  done(): void;
}

const ACCESS_LOST: Ending = {
  type: 'refused',
  reason:
    'Your access to this website’s server has ended. A command that was under way comes to its end there, and nothing more is told of it.',
};

/** Says how it ended when the outcome is lost: the caller then has to look for itself. */
export const UNKNOWN: Ending = { type: 'exit', state: 'failed', code: null };

const SIGNALS: Readonly<Record<string, number | undefined>> = constants.signals;
/** Longer than a desktop that is there ever keeps silent. */
const LONGEST_SILENCE = 60_000;
/** Who waits for a website must not wait for ever for a command that hangs there and that nobody can stop. */
export const LONGEST_ALONE = 60 * 60_000;
/** In bytes, and in milliseconds: some 20 MB a second. */
const REST_AFTER = 1024 * 1024;
const REST = 50;
/** A connection ended by a message of the other side, and not by the network. */
const closedOnPurpose = (code: number) => code !== 1006;

/**
 * One command, shell or file transfer on a website's server. It goes on while the desktop's connection is
 * away, and a new connection takes it up where the last one was.
 */
export class RemoteChannel {
  readonly #owner: ChannelOwner;
  /** Nothing once the output is dropped. */
  #backlog: Backlog | undefined = new Backlog();
  /** Bytes of dropped output. */
  #sinceRest = 0;
  /** Some of the output was dropped, and somebody may still come for it. */
  #incomplete = false;
  readonly #silence = setTimeout(() => this.#goOnAlone(), LONGEST_SILENCE).unref();
  /** Nothing has been heard of the desktop for long: the command waits for it no more. */
  #alone = false;
  #hangs: NodeJS.Timeout | undefined;
  #remote: ClientChannel | undefined;
  #socket: WebSocket | undefined;
  #sending: NodeJS.Immediate | undefined;
  #ending: Ending | undefined;
  /** Whether this connection was told how it ended. */
  #told = false;
  #isCommand = false;
  #isTerminal = false;
  #command = '';
  /** Bytes of input. */
  #received = 0;
  #inputEnded = false;
  /** It was asked to end by a signal. */
  #signalled = false;
  #hungUp = false;
  /** Its person may not work there any more. */
  #isReleased = false;
  /** As it was last told. */
  #wasLeft = false;
  /** The last question whether all input has been passed on, while some has not. */
  #unansweredPing: Buffer | undefined;

  constructor(owner: ChannelOwner) {
    this.#owner = owner;
  }

  /** Takes the place of an earlier connection, which is no longer heard. */
  attach(socket: WebSocket, request: OpenSshChannel) {
    const { after = -1, kind, pty } = request;
    this.#isCommand = kind === 'exec' && !pty;
    this.#isTerminal = pty !== undefined;
    this.#command = request.kind === 'exec' ? request.command : '';
    const former = this.#socket;
    this.#socket = socket;
    this.#told = false;
    former?.terminate();
    this.#heard();
    this.#backlog?.restart(after);
    socket.on('pong', (sequence) => {
      if (socket !== this.#socket) return;
      this.#heard();
      this.#backlog?.acknowledge(Number(sequence));
      this.#read();
    });
    socket.on('ping', (count) => {
      if (socket !== this.#socket) return;
      this.#heard();
      this.#answerPing(count);
    });
    socket.on('close', (code) => {
      if (socket !== this.#socket) return;
      this.#heard();
      if (!closedOnPurpose(code)) return;
      this.#dropOutput();
      this.hangUp();
    });
    if (this.#remote) this.#send({ type: 'started', received: this.#received });
    this.#sendOutput();
    this.#read();
  }

  /** The server has begun with it. */
  start(remote: ClientChannel) {
    this.#remote = remote;
    if (this.#wasLeft) this.#owner.left(true, this.#hungUp && putsBack(this.#command));
    remote.on('error', () => {});
    const take = (type: 'stdout' | 'stderr') => (data: Buffer) => {
      if (!this.#backlog) return this.#takeSlowly(data.length);
      this.#backlog.add(type, data);
      // What arrives together goes on together.
      this.#sending ??= setImmediate(() => this.#sendOutput());
      if (!this.#backlog.full) return;
      if (this.#alone) return this.#giveUpOutput();
      remote.pause();
      remote.stderr.pause();
    };
    remote.on('data', take('stdout'));
    remote.stderr.on('data', take('stderr'));
    remote.on('drain', () => {
      const waiting = this.#unansweredPing;
      this.#unansweredPing = undefined;
      if (waiting) this.#socket?.pong(waiting);
    });

    let outcome = UNKNOWN;
    let open = 2;
    const closed = () => {
      if (--open === 0) this.end(outcome);
    };
    // The outcome has an event of its own, which a quick command sends before anybody listens.
    remote.once('close', (code?: number | null, signal?: string) => {
      // As shells count them.
      const killed = 128 + (SIGNALS[signal ?? ''] ?? 0);
      if (code !== undefined) outcome = { type: 'exit', state: 'complete', code: code ?? killed };
      closed();
    });
    remote.stderr.once('close', closed);
    if (this.#hungUp) void this.#kill();
    else this.#send({ type: 'started', received: 0 });
  }

  end(ending: Ending) {
    if (this.#ending) return;
    this.#ending = ending;
    this.#owner.ended(ending.type === 'exit' ? (ending.code ?? null) : undefined);
    if (this.#hungUp || this.#isReleased) this.#owner.done();
    this.#sendOutput();
  }

  /** Has the desktop come again, to where the command runs. */
  sendAway() {
    this.#socket?.terminate();
  }

  receive(message: ToSshServer, socket: WebSocket) {
    const remote = this.#remote;
    if (socket !== this.#socket || !remote || this.#ending) return;
    switch (message.type) {
      case 'input': {
        const data = Buffer.from(message.data, 'base64');
        this.#received += data.length;
        if (remote.writable) remote.write(data);
        break;
      }
      case 'eof':
        this.#inputEnded = true;
        remote.end();
        break;
      case 'detach':
        this.#incomplete = false;
        this.#dropOutput();
        break;
      case 'resize':
        remote.setWindow(message.rows, message.cols, message.height, message.width);
        break;
      case 'signal':
        this.#signalled = true;
        void this.#owner.signal(message.signal);
        break;
      case 'open':
    }
  }

  /** Its desktop has ended, and won't come back. */
  leave() {
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.terminate();
    if (this.#isCommand) this.#goOnAlone();
    else this.hangUp();
  }

  /**
   * Its person may not work there any more: from now on nothing is taken from them, nor shown to them. A command half done
   * would leave the website broken, so it comes to its end alone, without the input that it still waits for. Whatever they
   * were in the middle of sending ends now.
   */
  release() {
    if (this.#isReleased) return;
    this.#isReleased = true;
    clearTimeout(this.#silence);
    this.#send(ACCESS_LOST);
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.close();
    this.#dropOutput();
    if (!this.#isCommand || !this.#remote || this.#waitsForInput) return this.hangUp();
    this.#remote.end();
    this.#goOnAlone();
  }

  /** The website has no server any more. What waits for the person ends, and a command comes to its end. */
  endWaiting() {
    if (!this.#isCommand || this.#waitsForInput) this.hangUp();
  }

  /** Its access was given back. */
  endWithAccess() {
    if (!this.#isReleased) this.hangUp();
  }

  /** Ends what runs: first it is asked to, and after a while it is not. */
  hangUp() {
    if (this.#ending) return this.#owner.done();
    if (this.#hungUp) return;
    this.#hungUp = true;
    this.#wasLeft = true;
    this.#owner.left(true, putsBack(this.#command));
    if (!this.#signalled) void this.#owner.signal('HUP');
    setTimeout(() => void this.#kill(), graceOf(this.#command)).unref();
  }

  get isReleased(): boolean {
    return this.#isReleased;
  }

  /** Whether it is a command that comes to its end without the desktop, which is away. */
  get isLeft(): boolean {
    return this.#isAway && this.#isCommand && !this.#waitsForInput;
  }

  /** Whether it is a terminal whose desktop sleeps, or is gone without a word. */
  get isLeftTerminal(): boolean {
    return this.#isAway && this.#isTerminal;
  }

  get #isAway(): boolean {
    return !this.#ending && (this.#alone || !this.#isAttached);
  }

  get #isAttached(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN;
  }

  get #waitsForInput(): boolean {
    return this.#received > 0 && !this.#inputEnded;
  }

  async #kill() {
    if (this.#ending) return;
    // Closed before, its input would end, and half a file look whole.
    await this.#owner.signal('KILL');
    if (this.#remote) closeChannel(this.#remote);
  }

  #answerPing(count: Buffer) {
    // One without a count only asks whether anybody is there.
    if (count.length && this.#remote?.writableNeedDrain) this.#unansweredPing = count;
    else this.#socket?.pong(count);
  }

  #heard() {
    this.#alone = false;
    clearTimeout(this.#hangs);
    this.#silence.refresh();
    this.#tellWhetherLeft();
  }

  #tellWhetherLeft() {
    const isLeft = this.#alone || !this.#isAttached;
    if (isLeft === this.#wasLeft || this.#ending || this.#hungUp) return;
    this.#wasLeft = isLeft;
    this.#owner.left(isLeft);
  }

  #goOnAlone() {
    this.#alone = true;
    this.#tellWhetherLeft();
    // A computer that sleeps has closed nothing, and sends the rest when it wakes up.
    if (this.#isCommand && this.#waitsForInput && !this.#isAttached) return this.hangUp();
    clearTimeout(this.#hangs);
    const longest = this.#isTerminal ? LONGEST_SLEEP : LONGEST_ALONE;
    this.#hangs = setTimeout(() => this.#ending || this.hangUp(), longest).unref();
    if (this.#backlog?.full) this.#giveUpOutput();
  }

  #giveUpOutput() {
    this.#incomplete = true;
    this.#dropOutput();
  }

  #dropOutput() {
    this.#backlog = undefined;
    this.#read();
  }

  /** What nobody reads must not keep the service from those who wait for it. */
  #takeSlowly(bytes: number) {
    this.#sinceRest += bytes;
    if (this.#sinceRest < REST_AFTER) return;
    this.#sinceRest = 0;
    this.#remote?.pause();
    this.#remote?.stderr.pause();
    setTimeout(() => this.#read(), REST).unref();
  }

  #read() {
    if (this.#backlog?.full) return;
    this.#remote?.resume();
    this.#remote?.stderr.resume();
  }

  #sendOutput() {
    clearImmediate(this.#sending);
    this.#sending = undefined;
    if (!this.#isAttached) return;
    const output = this.#backlog?.take() ?? [];
    for (const { type, data, sequence } of output)
      this.#send({ type, data: data.toString('base64'), sequence });
    // Its answer says that the desktop has read this far.
    const last = output.at(-1);
    if (last) this.#socket?.ping(String(last.sequence));
    if (!this.#ending || this.#told) return;
    this.#told = true;
    this.#send(this.#incomplete ? UNKNOWN : this.#ending);
  }

  #send(message: FromSshServer) {
    if (this.#isAttached) this.#socket?.send(sshBytes(message), { binary: false });
  }
}
