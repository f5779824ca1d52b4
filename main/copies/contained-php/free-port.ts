import { once } from 'node:events';
import { createServer } from 'node:net';

/** A port of this computer that nobody uses at this moment. */
export async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  server.close();
  await once(server, 'close');
  if (!address || typeof address === 'string') throw new Error('Local preview could not bind.');
  return address.port;
}
