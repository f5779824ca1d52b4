// Measures one module of scripts/bench/ and says what came of it. `npm run bench` gives each a process of its own.
import { pathToFileURL } from 'node:url';
import { createServer } from 'vite';
import { plugins } from './plugins.mjs';
import { root } from './set-up.mjs';

let failed = false;
try {
  // The modules read the program's own sources, which Node alone cannot load, some of them only as they are needed.
  const server = await createServer({
    root,
    configFile: false,
    plugins,
    logLevel: 'error',
    server: { middlewareMode: true, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
    appType: 'custom',
  });
  const { measure } = await server.ssrLoadModule(pathToFileURL(process.argv[2]).pathname);
  for (const { name, ratio, limit } of await measure()) {
    const holds = ratio <= limit;
    failed ||= !holds;
    console.log(`${holds ? 'holds' : 'FAILS'}  ${ratio.toFixed(2)} (at most ${limit})  ${name}`);
  }
} catch (error) {
  console.error(error);
  failed = true;
}
process.exit(failed ? 1 : 0);
