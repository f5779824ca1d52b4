// Gets everything ready that `npm run package` packs for this system.
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runnerImport } from 'vite';
import { plugins } from './plugins.mjs';
import { root } from './set-up.mjs';

const run = (program, ...given) => execFileSync(program, given, { cwd: root, stdio: 'inherit' });

if (process.platform === 'darwin') {
  // One package serves all Macs, and npm brings the terminal library for this one alone.
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  const libraries = ['x64', 'arm64'].map((processor) => `@lydell/node-pty-darwin-${processor}`);
  const wanted = libraries.map((name) => `${name}@${packages[`node_modules/${name}`].version}`);
  run('npm', 'install', '--no-save', '--force', ...wanted);
}
run(process.execPath, 'scripts/build.mjs');

// Each released app and service goes on understanding the others: scripts/versions.test.ts compares what they say.
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const released = join(root, 'shared/cloud/released');
const { module } = await runnerImport(join(root, 'scripts/versions.ts'), {
  configFile: false,
  logLevel: 'error',
  plugins,
});
mkdirSync(released, { recursive: true });
const rows = Object.entries(module.presentRequests()).map((row) =>
  row.map((one) => JSON.stringify(one)).join(':'),
);
writeFileSync(join(released, `${version}.json`), `{\n${rows.join(',\n')}\n}\n`);
