import { once } from 'node:events';
import { type ClientRequestArgs, request } from 'node:http';
import { Agent, request as secureRequest } from 'node:https';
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
}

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
    const { resolveProxy, authorities } = this.#settings;
    const ways = await resolveProxy(`https://${place.host}:${place.port}/`);
    const socket = await openWay(ways, place);
    // Reading some hundred certificates takes longer than all else.
    this.#trust ??= createSecureContext({ ca: authorities() });
    return secure({ socket, servername: place.host, secureContext: this.#trust });
  }
}

async function openWay(ways: string, place: Place): Promise<Socket> {
  let failure: unknown;
  for (const way of ways.split(';')) {
    const [kind = '', address = ''] = way.trim().split(/\s+/);
    try {
      return await (kind === 'DIRECT' ? connected(place) : throughProxy(kind, address, place));
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}

async function connected({ host, port }: Place): Promise<Socket> {
  const socket = connect(port, host);
  await once(socket, 'connect');
  return socket;
}

async function throughProxy(kind: string, address: string, place: Place): Promise<Socket> {
  const { hostname: host, port } = new URL(`ws://${address}`);
  try {
    switch (kind) {
      case 'PROXY':
        return await tunnel(request, { host, port: Number(port || 80) }, place);
      case 'HTTPS':
        return await tunnel(secureRequest, { host, port: Number(port || 443) }, place);
    }
  } catch (error) {
    throw new ProxyFailed(`The proxy ${address} could not be reached.`, { cause: error });
  }
  throw new ProxyFailed(`The proxy ${address} is of an unknown kind.`);
}

async function tunnel(ask: typeof request, proxy: Place, { host, port }: Place): Promise<Socket> {
  const path = `${host}:${port}`;
  const asked = ask({ ...proxy, method: 'CONNECT', path, headers: { host: path }, agent: false });
  const [answer, socket] = await once(asked.end(), 'connect');
  if (answer.statusCode === 200) return socket;
  socket.destroy();
  throw new Error(`It answers ${answer.statusCode}.`);
}
