import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { createAdaptorServer } from '@hono/node-server';
import { certificates } from '../certificates.ts';
import { admTools } from './adm-tools.ts';
import { cloudways } from './cloudways.ts';
import { goDaddy } from './godaddy.ts';
import { startServers } from './servers.ts';
import { siteGround } from './siteground.ts';

export { CUSTOMER } from './sign-in.ts';

interface ProvidersOptions {
  /** Everything that the providers keep. */
  folder: string;
  /** What their customers' accounts find, besides the system's own programs. */
  programs: string;
  /** 0 takes a free one. */
  port?: number;
}

/**
 * Plays the providers whose hosting accounts people connect, under their real names: the pages on which they sign in,
 * the interfaces that tokens open, and servers on which an imported key really works.
 */
export async function startHostingProviders({ folder, programs, port = 0 }: ProvidersOptions) {
  const servers = await startServers({ folder: join(folder, 'servers'), programs });
  const parts = { folder, servers };
  const providers = {
    admTools: admTools(parts),
    cloudways: cloudways(parts),
    siteGround: siteGround(parts),
    goDaddy: goDaddy(parts),
  };
  /** By host, and its port where that is none of the web's usual ones. */
  const apps = new Map(Object.values(providers).flatMap((one) => Object.entries(one.apps)));
  const places = [...apps.keys()];
  const hosts = places.map((place) => place.replace(/:.*/, ''));
  const { authority, key, cert } = certificates(join(folder, 'certificates'), hosts);
  const server = createAdaptorServer({
    fetch: (request: Request) =>
      apps.get(new URL(request.url).host)?.fetch(request) ??
      new Response('There is no provider of this name here.', { status: 404 }),
    createServer,
    serverOptions: { key, cert },
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  const own = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    ...providers,
    servers,
    names: Object.fromEntries(
      places.map((place) => [place.includes(':') ? place : `${place}:443`, own]),
    ),
    authority,
    cert,
    async close() {
      servers.close();
      if ('closeAllConnections' in server) server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
