import { request as ask, createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';

/** How long nobody listens while the router takes new settings. */
const RESTART = 500;

export type Router = Awaited<ReturnType<typeof startRouter>>;

/**
 * Serves every website by its name. `placeOf` says on which socket one listens, and nothing where none of this name
 * runs. Fails where the port can't be had.
 */
export async function startRouter(port: number, placeOf: (host: string) => string | undefined) {
  const server = createServer((request, response) => {
    const host = (request.headers.host ?? '').replace(/:\d+$/, '').toLowerCase();
    const socketPath = placeOf(host);
    if (socketPath) forward(socketPath, request, response);
    else response.writeHead(404, HTML).end('<h1>Site Not Found</h1>');
  });
  const listen = () =>
    new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(port, '127.0.0.1', () => {
        server.off('error', reject);
        resolve();
      });
    });
  const close = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      server.closeAllConnections();
    });
  // An app that has just been quit gives the port back when its websites have ended.
  for (const latest = Date.now() + 10_000; ; await pause(200)) {
    const failure = await listen().then(
      () => undefined,
      (error: NodeJS.ErrnoException) => error,
    );
    if (!failure) break;
    if (failure.code !== 'EADDRINUSE' || Date.now() > latest) throw failure;
  }
  let isClosed = false;
  let restarts = Promise.resolve();
  return {
    /** Interrupts every website, as the real one does when one of them starts or stops. */
    restart() {
      restarts = restarts.then(async () => {
        if (isClosed) return;
        await close();
        await pause(RESTART);
        if (!isClosed)
          await listen().catch(() => console.error('Local lost its port to another program.'));
      });
    },
    async close() {
      isClosed = true;
      await restarts;
      await close();
    },
  };
}

const HTML = { 'Content-Type': 'text/html; charset=utf-8' };

function forward(socketPath: string, request: IncomingMessage, response: ServerResponse) {
  const { method, headers } = request;
  // A browser that takes the router for a proxy writes the whole address.
  const path = request.url?.replace(/^http:\/\/[^/?]*\/?/i, '/');
  const passed = ask({ socketPath, method, path, headers }, (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.pipe(response);
  });
  passed.on('error', () => {
    if (!response.headersSent) response.writeHead(502, HTML);
    response.end('<h1>502 Bad Gateway</h1>');
  });
  response.on('close', () => passed.destroy());
  request.pipe(passed);
}
