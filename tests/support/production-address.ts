import { mkdtempSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer } from 'node:tls';
import { PRODUCTION_ORIGIN } from '../../shared/product.ts';
import { browserSwitches } from '../../stand-ins/browser-switches.ts';
import { certificates } from '../../stand-ins/certificates.ts';

/** Answers for the production address with a test's own service. An app with this environment finds it there. */
export async function playProduction(cloudOrigin: string) {
  const folder = mkdtempSync(join(tmpdir(), 'production-'));
  const { hostname } = new URL(PRODUCTION_ORIGIN);
  const { key, cert } = certificates(folder, [hostname]);
  const cloud = new URL(cloudOrigin);
  const server = createServer({ key, cert }, (near) => {
    const far = connect(Number(cloud.port), cloud.hostname);
    near.pipe(far).pipe(near);
    near.on('error', () => far.destroy()).on('close', () => far.destroy());
    far.on('error', () => near.destroy());
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;

  // The window takes no switches of a browser, so they come with the browser itself.
  const switches = [
    ...browserSwitches({ names: { [`${hostname}:443`]: `127.0.0.1:${port}` }, cert }),
    // Nobody would have to permit the real one, which lies elsewhere.
    '--disable-features=LocalNetworkAccessChecks',
  ];
  const browser = join(folder, 'chromium');
  const quoted = switches.map((value) => `'${value}'`).join(' ');
  writeFileSync(browser, `#!/bin/sh\nexec '${process.env.TRELLANE_CHROMIUM}' "$@" ${quoted}\n`, {
    mode: 0o755,
  });
  return { environment: { TRELLANE_CHROMIUM: browser }, close: () => server.close() };
}
