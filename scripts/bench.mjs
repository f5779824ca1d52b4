// `npm run bench`: measured ratios, never seconds. Each module of scripts/bench/ compares two ways in one run
// and names the ratio that must hold. Names after `--` choose modules.
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium, installDisplay, installForTests, postgresPrograms, root } from './set-up.mjs';

const folder = join(root, 'scripts/bench');
const files = readdirSync(folder).sort();
const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !files.some((file) => file.startsWith(name)));
if (unknown.length) {
  const known = files.map((file) => file.replace(/\.ts$/, '')).join(', ');
  console.error(`There is no benchmark ${unknown.join(', ')}. Choose among ${known}.`);
  process.exit(1);
}

await installForTests();
installDisplay();
if (!postgresPrograms()) {
  console.error('The service is measured on a PostgreSQL server. Install one first.');
  process.exit(1);
}
process.env.TRELLANE_CHROMIUM ??= chromium();
execFileSync(process.execPath, [join(root, 'scripts/build.mjs')], { cwd: root, stdio: 'inherit' });

// These need the packages.
const { createServer } = await import('vite');
const { plugins } = await import('./plugins.mjs');

// The modules read the program's own sources, which Node alone cannot load.
const server = await createServer({
  root,
  configFile: false,
  plugins,
  logLevel: 'error',
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
  appType: 'custom',
});
const load = (file) => server.ssrLoadModule(pathToFileURL(file).pathname);
// As where many people use the service: the embedded database takes longer for long lists.
const { default: startDatabase } = await load(join(root, 'scripts/test-database.mjs'));
const endDatabase = await startDatabase({
  provide(_, address) {
    process.env.DATABASE_URL = address;
  },
});
let failed = false;
try {
  for (const file of files) {
    if (wanted.length && !wanted.some((name) => file.startsWith(name))) continue;
    const { measure } = await load(join(folder, file));
    for (const { name, ratio, limit } of await measure()) {
      const holds = ratio <= limit;
      failed ||= !holds;
      console.log(`${holds ? 'holds' : 'FAILS'}  ${ratio.toFixed(2)} (at most ${limit})  ${name}`);
    }
  }
} finally {
  await server.close();
  await endDatabase();
}
process.exit(failed ? 1 : 0);
