import { once } from 'node:events';
import { type ClientRequestArgs, request } from 'node:http';
import { Agent } from 'node:https';
import { connect, type Socket } from 'node:net';
import { createSecureContext, type SecureContext, connect as secure } from 'node:tls';

interface Place {
  host: string;
  port: number;
}

interface SystemSettings {
  /** The ways to an address as browsers name them, the best one first: "PROXY proxy.example:8080; DIRECT". */
  resolveProxy: (address: string) => Promise<string>;
  /** Whose certificates count. */
  authorities: () => string[];
}

/** A proxy that can't be reached, or that opens no way. */
export class ProxyFailed extends Error {
  override name = 'ProxyFailed';
  /** What keeps every later try out, too. */
  readonly refusal: 'kind' | 'password' | undefined;

  constructor(
    message: string,
    { refusal, cause }: { refusal?: 'kind' | 'password'; cause?: unknown },
  ) {
    super(message, { cause });
    this.refusal = refusal;
  }
}

const WANTS_PASSWORD = 407;

/** Has Node's own HTTPS requests go the way that the system's settings name, to those whom the system trusts. */
export class SystemAgent extends Agent {
  readonly #settings: SystemSettings;
  #trust: SecureContext | undefined;

  constructor(settings: SystemSettings) {
    super();
    this.#settings = settings;
  }

  override createConnection(
    { host, port }: ClientRequestArgs,
    done: (error: Error | null, socket: Socket) => void = () => {},
  ) {
    const place = { host: host ?? '', port: Number(port) };
    this.#open(place).then(
      (socket) => done(null, socket),
      (error) => done(error, undefined as never),
    );
    return undefined;
  }

  async #open(place: Place) {
    const ways = await this.#settings.resolveProxy(`https://${place.host}:${place.port}/`);
    return this.#secured(await this.#firstOpen(ways, place), place);
  }

  #secured(socket: Socket, { host }: Place): Socket {
    // Reading some hundred certificates takes longer than all else.
    this.#trust ??= createSecureContext({ ca: this.#settings.authorities() });
    return secure({ socket, servername: host, secureContext: this.#trust });
  }

  async #firstOpen(ways: string, place: Place): Promise<Socket> {
    let failure: unknown;
    for (const way of ways.split(';')) {
      const [kind = '', address = ''] = way.trim().split(/\s+/);
      try {
        return await (kind === 'DIRECT'
          ? connected(place)
          : this.#throughProxy(kind, address, place));
      } catch (error) {
        // One that may open later says more than one that never will.
        if (!failure || (failure instanceof ProxyFailed && failure.refusal)) failure = error;
      }
    }
    throw failure;
  }

  async #throughProxy(kind: string, address: string, place: Place): Promise<Socket> {
    const isSecure = kind === 'HTTPS';
    if (!isSecure && kind !== 'PROXY')
      throw new ProxyFailed(`The proxy ${address} is of another kind.`, { refusal: 'kind' });
    const { hostname, port } = new URL(`ws://${address}`);
    const proxy = { host: hostname, port: Number(port || (isSecure ? 443 : 80)) };
    try {
      const socket = await connected(proxy);
      return await tunnel(isSecure ? this.#secured(socket, proxy) : socket, place);
    } catch (error) {
      if (error instanceof ProxyFailed) throw error;
      throw new ProxyFailed(`The proxy ${address} could not be reached.`, { cause: error });
    }
  }
}

async function connected({ host, port }: Place): Promise<Socket> {
  const socket = connect(port, host);
  await once(socket, 'connect');
  return socket;
}

async function tunnel(proxy: Socket, { host, port }: Place): Promise<Socket> {
  const path = `${host}:${port}`;
  const options = { method: 'CONNECT', path, headers: { host: path } };
  const asked = request({ ...options, createConnection: () => proxy });
  const [{ statusCode }, socket] = await once(asked.end(), 'connect');
  if (statusCode === 200) return socket;
  socket.destroy();
  throw new ProxyFailed(
    `The proxy answers ${statusCode}.`,
    statusCode === WANTS_PASSWORD ? { refusal: 'password' } : {},
  );
}
