import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { userInfo } from 'node:os';
import { dirname } from 'node:path';
import { answerLimit } from '../../shared/browser-bridge.ts';
import { isObject, type JsonObject } from '../../shared/parsed.ts';
import { hasCode } from '../base/errors/index.ts';
import { standingAt } from '../base/files/index.ts';
import { isExtensionId } from './extension-id.ts';
import { BrowserBridgeError } from './failure.ts';
import { framing } from './framing.ts';

const PROTOCOL = 1;
const HANDSHAKE_LIMIT = 5000;
/** An extension that was disconnected connects again after a second. */
const BACK_WITHIN = 4000;

/** Whose run a request belongs to. Replies repeat it as the same JSON text. */
export interface BridgeScope {
  runId: string;
  orgId: string;
  hostingId: string;
}

interface PendingRequest {
  scope: BridgeScope;
  op: string;
  timer: NodeJS.Timeout;
  resolve: (result: unknown) => void;
  reject: (error: BrowserBridgeError) => void;
}

interface HandshakeFailure {
  code: 'hello-timeout' | 'protocol-mismatch' | 'extension-mismatch';
  message: string;
}

const OLD =
  'Chrome has an older Brightfen Browser Bridge than this app comes with. Add the extension again.';

/**
 * The app's end of the connection to the browser extension: a socket on this computer that admits one
 * extension at a time, hands it the requests of hosting runs and matches its replies to them.
 */
export class BrowserBroker {
  readonly path: string;
  /** The extension of the store; it may take over from a preview between two runs. */
  readonly extensionId: string;
  readonly waitMs: number;
  readonly compatibleExtensionIds: readonly string[];
  /** Of the extension that the app carries. */
  readonly carriedVersion: string;
  private server: Server | undefined;
  private peer: Socket | undefined;
  private readonly sockets = new Set<Socket>();
  private readonly pending = new Map<string, PendingRequest>();
  private failure: HandshakeFailure | undefined;
  private admittedVersion = '';
  private admittedExtensionId = '';
  private activeRunId = '';
  private returning: Promise<unknown> = Promise.resolve();
  private readonly events = new EventEmitter<{ connected: []; disconnected: [] }>();

  constructor(
    path: string,
    extensionId: string,
    waitMs: number,
    compatibleExtensionIds: readonly string[],
    carriedVersion = '',
  ) {
    if (![extensionId, ...compatibleExtensionIds].every(isExtensionId))
      throw new Error('Invalid extension identity');
    this.path = path;
    this.extensionId = extensionId;
    this.waitMs = waitMs;
    this.compatibleExtensionIds = compatibleExtensionIds;
    this.carriedVersion = carriedVersion;
    // One listener for each open session.
    this.events.setMaxListeners(0);
  }

  async start(): Promise<void> {
    const folder = dirname(this.path);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await chmod(folder, 0o700);
    await removeStaleSocket(this.path);
    const server = createServer((socket) => this.receive(socket));
    server.listen(this.path);
    await once(server, 'listening');
    this.server = server;
    await chmod(this.path, 0o600);
  }

  get ready(): boolean {
    return this.peer !== undefined && !this.peer.destroyed;
  }

  get diagnostic(): 'ready' | 'awaiting-extension' | HandshakeFailure['code'] {
    return this.ready ? 'ready' : (this.failure?.code ?? 'awaiting-extension');
  }

  /** Why no extension is connected, where one has tried; or that the connected one is old: a hand-loaded one stays so. */
  get problem(): string | undefined {
    if (!this.ready) return this.failure?.message;
    const { admittedVersion, carriedVersion } = this;
    const isOld = admittedVersion.localeCompare(carriedVersion, 'en', { numeric: true }) < 0;
    return isOld ? OLD : undefined;
  }

  get connectedExtensionVersion(): string {
    return this.ready ? this.admittedVersion : '';
  }

  /** Settles once an extension is connected; gives up after a while, with what kept the last one away. */
  async waitForBrowser(signal: AbortSignal): Promise<void> {
    const stopped = () => new Error('Connection stopped');
    if (signal.aborted) throw stopped();
    if (this.ready) return;
    const ending = new AbortController();
    const end = () => ending.abort();
    const timer = setTimeout(end, this.waitMs);
    signal.addEventListener('abort', end, { once: true });
    try {
      await once(this.events, 'connected', { signal: ending.signal });
    } catch {
      if (signal.aborted) throw stopped();
      throw new BrowserBridgeError('not-connected', 'connect', {
        message:
          this.failure?.message ??
          'Browser Bridge did not acknowledge this attempt. Open it from Chrome’s toolbar and check its connection, then retry. No reinstallation is required for an enabled matching version.',
      });
    } finally {
      clearTimeout(timer);
      signal.removeEventListener('abort', end);
    }
  }

  /** Asks the extension. A request that takes too long ends the connection, with every other one on it. */
  async request(scope: BridgeScope, op: string, fields: object = {}): Promise<unknown> {
    const { peer } = this;
    if (!peer || peer.destroyed) throw new BrowserBridgeError('not-connected', op);
    const id = randomUUID();
    const frame = encoded({ version: PROTOCOL, id, scope, op, ...fields });
    if (!frame) throw new BrowserBridgeError('invalid-request', op);
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.pending.delete(id);
        this.disconnect();
        reject(new BrowserBridgeError('timeout', op));
      }, answerLimit(op));
      this.pending.set(id, { scope, op, timer, resolve, reject });
      peer.write(frame);
    });
  }

  disconnect(): void {
    if (!this.ready) return;
    this.peer?.destroy();
    const signal = AbortSignal.timeout(BACK_WITHIN);
    this.returning = once(this.events, 'connected', { signal }).catch(() => {});
  }

  /** Settles once an extension that was disconnected here is back, or seems to have gone. */
  async settled(): Promise<void> {
    await this.returning;
  }

  /** Calls the listener each time the extension's connection closes. Answers how to stop that. */
  onDisconnected(listener: () => void): () => void {
    this.events.on('disconnected', listener);
    return () => this.events.off('disconnected', listener);
  }

  async close(): Promise<void> {
    const { server } = this;
    this.server = undefined;
    for (const socket of this.sockets) socket.destroy();
    if (server) await new Promise((resolve) => server.close(resolve));
  }

  private receive(socket: Socket) {
    this.sockets.add(socket);
    const handshake = setTimeout(() => {
      this.refuse(
        socket,
        'hello-timeout',
        'The browser helper opened but did not complete its handshake. Quit and reopen Trellane, then retry.',
      );
    }, HANDSHAKE_LIMIT);
    let admitted = false;
    const decode = framing.decoder(
      (message) => {
        if (!isObject(message)) throw new Error('Not a message');
        // What was sent behind a refused greeting is still in the stream.
        if (socket.destroyed) return;
        if (admitted) return this.reply(socket, message);
        admitted = this.admits(socket, message);
        if (!admitted) return;
        clearTimeout(handshake);
        this.admit(socket, message);
      },
      () => socket.destroy(),
    );
    socket.on('data', decode);
    // The close that follows cleans up.
    socket.on('error', () => {});
    socket.on('close', () => {
      clearTimeout(handshake);
      this.sockets.delete(socket);
      if (this.peer === socket) this.losePeer();
    });
  }

  private admits(socket: Socket, hello: JsonObject): boolean {
    const { extensionId } = hello;
    if (this.peer && !this.mayReplacePeer(extensionId)) {
      socket.destroy();
      return false;
    }
    if (hello.version !== PROTOCOL || hello.type !== 'hello')
      return this.refuse(
        socket,
        'protocol-mismatch',
        'The browser helper uses an incompatible protocol. Update Trellane and Browser Bridge together.',
      );
    if (![this.extensionId, ...this.compatibleExtensionIds].some((id) => id === extensionId))
      return this.refuse(
        socket,
        'extension-mismatch',
        'A different Browser Bridge tried to connect. Open the matching extension in your intended Chrome profile.',
      );
    return true;
  }

  /** Nothing takes over from the store's extension, nor while somebody works with the connected one. */
  private mayReplacePeer(extensionId: unknown): boolean {
    return (
      this.admittedExtensionId !== this.extensionId &&
      extensionId === this.extensionId &&
      !this.activeRunId &&
      !this.pending.size
    );
  }

  private refuse(socket: Socket, code: HandshakeFailure['code'], message: string): false {
    this.failure = { code, message };
    socket.destroy();
    return false;
  }

  private admit(socket: Socket, hello: JsonObject) {
    const previous = this.peer;
    this.failure = undefined;
    this.admittedVersion = String(hello.extensionVersion);
    this.admittedExtensionId = String(hello.extensionId);
    this.peer = socket;
    previous?.destroy();
    socket.write(framing.encode({ version: PROTOCOL, type: 'ready' }));
    this.events.emit('connected');
  }

  private reply(socket: Socket, message: JsonObject) {
    if (socket !== this.peer) return;
    const id = String(message.id);
    const request = this.pending.get(id);
    const isAnswer =
      request &&
      message.version === PROTOCOL &&
      JSON.stringify(message.scope) === JSON.stringify(request.scope);
    if (!isAnswer) {
      socket.destroy();
      return;
    }
    clearTimeout(request.timer);
    this.pending.delete(id);
    const { op, scope } = request;
    if (message.ok !== true)
      return request.reject(
        new BrowserBridgeError('refused', op, { retryable: message.retryable === true }),
      );
    if (op === 'begin') this.activeRunId = scope.runId;
    if (op === 'finish' && this.activeRunId === scope.runId) this.activeRunId = '';
    request.resolve(message.result);
  }

  private losePeer() {
    this.peer = undefined;
    this.activeRunId = '';
    const lost = [...this.pending.values()];
    this.pending.clear();
    for (const { timer, op, reject } of lost) {
      clearTimeout(timer);
      reject(new BrowserBridgeError('closed', op));
    }
    this.events.emit('disconnected');
  }
}

function encoded(message: object): Buffer | undefined {
  try {
    return framing.encode(message);
  } catch {
    return undefined;
  }
}

/** Clears the way for a new socket, unless another copy of the app listens on the old one. */
async function removeStaleSocket(path: string) {
  const standing = await standingAt(path);
  if (!standing) return;
  if (!standing.isSocket() || standing.uid !== userInfo().uid)
    throw new Error('Unsafe bridge path');
  const refused = await new Promise<boolean>((resolve) => {
    const probe = connect(path);
    probe.once('connect', () => {
      probe.destroy();
      resolve(false);
    });
    probe.once('error', (error) => resolve(hasCode(error, 'ECONNREFUSED')));
  });
  if (!refused) throw new Error('Brightfen browser bridge is already running');
  await rm(path);
}
