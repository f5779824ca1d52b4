import { constants } from 'node:os';
import type { ClientChannel } from 'ssh2';
import { WebSocket } from 'ws';
import type { FromSshServer, OpenSshChannel, ToSshServer } from '../../shared/cloud/index.ts';
import { Backlog } from './backlog.ts';

type Ending = Extract<FromSshServer, { type: 'exit' | 'refused' }>;

interface ChannelOwner {
  /** Sends a signal to all that the channel runs. */
  signal(name: string): void;
  /** Called when nobody will ask for the channel again. */
  done(): void;
}

/** Says how it ended when the outcome is lost: the caller then has to look for itself. */
export const UNKNOWN: Ending = { type: 'exit', state: 'failed', code: null };

const SIGNALS: Readonly<Record<string, number | undefined>> = constants.signals;
/** A connection ended by a message of the other side, and not by the network. */
const closedOnPurpose = (code: number) => code !== 1006;

/**
 * One command, shell or file transfer on a website's server. It goes on while the desktop's connection is
 * away, and a new connection takes it up where the last one was.
 */
export class RemoteChannel {
  readonly #backlog = new Backlog();
  readonly #owner: ChannelOwner;
  #remote: ClientChannel | undefined;
  #socket: WebSocket | undefined;
  #sending: NodeJS.Immediate | undefined;
  #ending: Ending | undefined;
  /** Whether this connection was told how it ended. */
  #told = false;
  /** Bytes of input. */
  #received = 0;
  /** The desktop has gone for good, and nobody wants the output. */
  #left = false;
  /** The access is over. */
  #hungUp = false;
  /** The last question whether all input has been passed on, while some has not. */
  #unansweredPing: Buffer | undefined;

  constructor(owner: ChannelOwner) {
    this.#owner = owner;
  }

  /** Takes the place of an earlier connection, which is no longer heard. */
  attach(socket: WebSocket, { after = -1 }: OpenSshChannel) {
    const former = this.#socket;
    this.#socket = socket;
    this.#told = false;
    former?.terminate();
    this.#backlog.restart(after);
    socket.on('pong', (sequence) => {
      if (socket !== this.#socket) return;
      this.#backlog.acknowledge(Number(sequence));
      this.#read();
    });
    socket.on('ping', (count) => {
      if (socket === this.#socket) this.#answerPing(count);
    });
    socket.on('close', (code) => {
      if (socket !== this.#socket || !closedOnPurpose(code)) return;
      this.#left = true;
      if (this.#ending) return this.#owner.done();
      this.#remote?.end();
      this.#read();
    });
    if (this.#remote) this.#send({ type: 'started', received: this.#received });
    this.#sendOutput();
    this.#read();
  }

  /** The server has begun with it. */
  start(remote: ClientChannel) {
    this.#remote = remote;
    remote.on('error', () => {});
    const take = (type: 'stdout' | 'stderr') => (data: Buffer) => {
      if (this.#left) return;
      this.#backlog.add(type, data);
      // What arrives together goes on together.
      this.#sending ??= setImmediate(() => this.#sendOutput());
      if (!this.#backlog.full) return;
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
    if (this.#hungUp) this.#kill();
    else this.#send({ type: 'started', received: 0 });
  }

  end(ending: Ending) {
    if (this.#ending) return;
    this.#ending = ending;
    if (this.#left || this.#hungUp) this.#owner.done();
    this.#sendOutput();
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
        remote.end();
        break;
      case 'resize':
        remote.setWindow(message.rows, message.cols, message.height, message.width);
        break;
      case 'signal':
        this.#owner.signal(message.signal);
        break;
      case 'open':
    }
  }

  /** Ends what runs: first it is asked to, and after a while it is not. */
  hangUp(grace: number) {
    this.#hungUp = true;
    if (this.#ending) return this.#owner.done();
    this.#owner.signal('HUP');
    setTimeout(() => this.#kill(), grace).unref();
  }

  #kill() {
    if (this.#ending) return;
    this.#owner.signal('KILL');
    this.#remote?.close();
  }

  #answerPing(count: Buffer) {
    // One without a count only asks whether anybody is there.
    if (count.length && this.#remote?.writableNeedDrain) this.#unansweredPing = count;
    else this.#socket?.pong(count);
  }

  #read() {
    if (this.#backlog.full && !this.#left) return;
    this.#remote?.resume();
    this.#remote?.stderr.resume();
  }

  #sendOutput() {
    clearImmediate(this.#sending);
    this.#sending = undefined;
    if (this.#socket?.readyState !== WebSocket.OPEN) return;
    const output = this.#backlog.take();
    for (const { type, data, sequence } of output)
      this.#send({ type, data: data.toString('base64'), sequence });
    // Its answer says that the desktop has read this far.
    const last = output.at(-1);
    if (last) this.#socket.ping(String(last.sequence));
    if (!this.#ending || this.#told) return;
    this.#told = true;
    this.#send(this.#ending);
  }

  #send(message: FromSshServer) {
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }
}
