// Gets everything ready that `npm run package` packs for this system.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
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
