import {
  createServer,
  type IncomingMessage,
  type ServerResponse,
  request as send,
} from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';

export interface TestProxy {
  port: number;
  close(): void;
}

/**
 * What stands before several instances of the service: it gives every request to the next one of them. One that
 * takes no connection is passed over, and one that ends before it has answered leaves only questions to the next.
 */
export async function startTestProxy(port: number, instances: () => number[]): Promise<TestProxy> {
  let turn = 0;
  /** Those that have said that they are about to end, or still begin. */
  const ending = new Set<number>();
  const looking = setInterval(async () => {
    for (const instance of instances()) {
      const answer = await fetch(`http://127.0.0.1:${instance}/health`).catch(() => undefined);
      if (answer?.status === 503) ending.add(instance);
      else ending.delete(instance);
    }
  }, 1000).unref();
  /** Whoever has just failed is not asked again at once. One that does not call itself ready is the last resort. */
  async function next(failed?: number): Promise<Socket | undefined> {
    const others = instances().filter((instance) => instance !== failed);
    const ready = others.filter((instance) => !ending.has(instance));
    const first = turn++ % (ready.length || 1);
    const rest = others.filter((instance) => ending.has(instance));
    for (const instance of [...ready.slice(first), ...ready.slice(0, first), ...rest]) {
      const socket = await connected(instance);
      if (socket) return socket;
    }
    return undefined;
  }

  async function serve(request: IncomingMessage, response: ServerResponse, failed?: number) {
    const fail = () => response.writeHead(502).end('<html>Bad Gateway</html>');
    const socket = await next(failed);
    if (!socket) return fail();
    const { remotePort } = socket;
    const { method, url, headers } = request;
    const own = { ...headers, 'x-forwarded-for': addressesOf(request), connection: 'close' };
    const passed = send({ createConnection: () => socket, method, path: url, headers: own });
    passed.once('response', (answer) => {
      const { connection: _, ...rest } = answer.headers;
      response.writeHead(answer.statusCode ?? 502, rest);
      answer.pipe(response);
      answer.once('error', () => response.destroy());
    });
    passed.once('error', () => {
      if (response.headersSent) response.destroy();
      else if (request.method === 'GET' && !failed) void serve(request, response, remotePort);
      else fail();
    });
    response.once('close', () => passed.destroy());
    request.pipe(passed);
  }

  const server = createServer((request, response) => serve(request, response));
  server.on('upgrade', async (request, desktop: Socket, head) => {
    desktop.on('error', () => {});
    const socket = await next();
    if (!socket) return desktop.destroy();
    const lines = [`GET ${request.url} HTTP/1.1`];
    for (let at = 0; at < request.rawHeaders.length; at += 2)
      lines.push(`${request.rawHeaders[at]}: ${request.rawHeaders[at + 1]}`);
    socket.write(`${lines.join('\r\n')}\r\n\r\n`);
    socket.write(head);
    socket.pipe(desktop).pipe(socket);
    socket.once('close', () => desktop.destroy());
    desktop.once('close', () => socket.destroy());
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      clearInterval(looking);
      server.close();
      server.closeAllConnections();
    },
  };
}

const addressesOf = ({ headers, socket }: IncomingMessage) =>
  [headers['x-forwarded-for'], socket.remoteAddress].filter(Boolean).join(', ');

const connected = (port: number) =>
  new Promise<Socket | undefined>((resolve) => {
    const socket = connect(port, '127.0.0.1', () => resolve(socket));
    socket.on('error', () => resolve(undefined));
  });
