import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:https';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { TLSSocket } from 'node:tls';
import { PRODUCTION_ORIGIN } from '../../shared/product.ts';
import { certificates } from '../../stand-ins/certificates.ts';

/**
 * The network of a company that reads along: a proxy is the only way out, and shows certificates of its own, which only
 * the settings of its computers know.
 */
export async function startCompanyNetwork(cloudOrigin: string) {
  const { host } = new URL(PRODUCTION_ORIGIN);
  const folder = mkdtempSync(join(tmpdir(), 'company-'));
  const { authority, key, cert } = certificates(folder, [host, 'localhost']);
  const cloud = new URL(cloudOrigin);
  const proxy = createServer({ key, cert }, (_request, response) => response.writeHead(403).end());
  proxy.on('connect', (_request, near) => {
    near.write('HTTP/1.1 200 Connection established\r\n\r\n');
    const read = new TLSSocket(near, { isServer: true, key, cert });
    const far = connect(Number(cloud.port), cloud.hostname);
    read.pipe(far).pipe(read);
    for (const socket of [near, read, far])
      socket.on('error', () => {}).on('close', () => [near, far].map((each) => each.destroy()));
  });
  await new Promise<void>((done) => proxy.listen(0, '127.0.0.1', done));
  const place = `localhost:${(proxy.address() as AddressInfo).port}`;
  return {
    /** The service's address, which exists behind the proxy alone. */
    origin: PRODUCTION_ORIGIN,
    environment: {
      TRELLANE_SYSTEM_PROXY: `HTTPS ${place}`,
      TRELLANE_SYSTEM_CERTIFICATES: authority,
      // By which AI tools find their way out.
      HTTPS_PROXY: `https://${place}`,
    },
    close() {
      proxy.closeAllConnections();
      proxy.close();
    },
  };
}
