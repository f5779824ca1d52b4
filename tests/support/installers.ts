import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { INSTALLER_HOSTS } from '../../shared/ai-tools.ts';
import { certificates } from '../../stand-ins/certificates.ts';
import { freePort } from '../../stand-ins/free-port.ts';

/** Where the makers of the AI tools offer their installers, for an app that is started with this environment. */
export async function serveInstallers() {
  const folder = mkdtempSync(join(tmpdir(), 'installers-'));
  const { authority, key, cert } = certificates(folder, INSTALLER_HOSTS);
  const port = await freePort();
  const names = join(folder, 'names.json');
  const ways = INSTALLER_HOSTS.map((host) => [`${host}:443`, `127.0.0.1:${port}`]);
  writeFileSync(names, JSON.stringify(Object.fromEntries(ways)));

  const server = createServer({ key, cert }, (_request, response) => {
    const { next } = installers;
    if (next === 'leads elsewhere')
      response.writeHead(302, { location: 'https://elsewhere.example/' }).end();
    else if (next === 'breaks') {
      response.writeHead(200, { 'content-length': 100 });
      response.write('echo', () => response.destroy());
    } else response.end(next.script);
  });
  await new Promise<void>((done) => server.listen(port, '127.0.0.1', done));
  const installers = {
    /** What whoever asks next gets. */
    next: 'breaks' as 'breaks' | 'leads elsewhere' | { script: string },
    environment: {
      TRELLANE_EXAMPLE_NAMES: names,
      TRELLANE_SYSTEM_CERTIFICATES: authority,
      NODE_OPTIONS: `--import=${pathToFileURL(resolve('dist/stand-ins/example-names.js'))}`,
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  return installers;
}
