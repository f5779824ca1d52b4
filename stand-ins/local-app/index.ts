import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { dataPlaces, REQUESTS, sitePlaces } from './interface.ts';
import { startRouter } from './router.ts';
import { type LocalAppPlaces, openSites, Refusal } from './sites.ts';

/** What the system takes as a socket's path. */
const LONGEST_SOCKET = 107;

/** Whether the home folder is short enough for the sockets that the app keeps in it. */
export function hasRoomForSockets(home: string): boolean {
  const { database } = sitePlaces(dataPlaces(home).data, { id: 'a'.repeat(8), path: '' }).sockets;
  return Buffer.byteLength(database) <= LONGEST_SOCKET;
}

/**
 * Runs the Local app of one person, without its window. It counts as running once its connection file is there; that
 * it takes only with the router's port.
 */
export async function startLocalApp(places: LocalAppPlaces, port = 80) {
  const { connection } = dataPlaces(places.home);
  rmSync(connection, { force: true });
  const router = await startRouter(port, (host) => sites.placeOf(host));
  const sites = openSites(places, router.restart);
  const token = randomBytes(24).toString('base64url');

  const server = createServer(async (request, response) => {
    const isKnown = request.headers.authorization === `Bearer ${token}`;
    if (!isKnown || request.method !== 'POST' || request.url !== '/graphql') {
      response.writeHead(isKnown ? 404 : 401).end();
      return;
    }
    const [status, answer] = await answerTo(request);
    response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer));
  });
  const answerTo = async (request: IncomingMessage): Promise<[number, unknown]> => {
    try {
      const { query, variables } = JSON.parse(await text(request));
      const name = REQUESTS[query as keyof typeof REQUESTS];
      if (!name) return [400, refused('This query is not known.')];
      return [200, { data: sites.answer(name, variables ?? {}) }];
    } catch (error) {
      if (error instanceof Refusal) return [200, { ...refused(error.message), data: null }];
      return [400, refused('The request could not be read.')];
    }
  };
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port: ownPort } = server.address() as AddressInfo;
  writeFileSync(connection, JSON.stringify({ port: ownPort, authToken: token }), { mode: 0o600 });
  return {
    async close() {
      rmSync(connection, { force: true });
      server.close();
      server.closeAllConnections();
      await sites.close();
      await router.close();
    },
  };
}

const refused = (message: string) => ({ errors: [{ message }] });
